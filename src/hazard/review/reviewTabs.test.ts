import { expect, test } from 'vitest'
import { createSurveyTab, createReviewTabs } from './reviewTabs'

test.each([
  ['1', 'A', '速报 调查表 灾害点范围'],
  ['3', 'D', '地灾调查 调查表 灾害点范围'],
  ['3', 'U', '调查表 灾害点范围'],
  ['5', 'D', '搬迁避让 调查表 灾害点范围'],
  ['6', 'D', '治理工程 调查表 灾害点范围'],
  ['2', 'D', '调查表 灾害点范围'],
  ['st', undefined, '调查表 灾害点范围'],
])('an item under review with data source %s and change type %s has the tabs "%s"', (origin, UPDATETYPE, titles) => {
  const item = { origin, UPDATETYPE, type: '滑坡' }
  const tabs = createReviewTabs(item, { survey: createSurveyTab(item) })
  expect(tabs.map(({ title }) => title).join(' ')).toBe(titles)
})
