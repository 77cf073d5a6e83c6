import { expect, it, vi } from 'vitest'
import { conflictChoicesOf } from '@/record/choices'
import { kindByName } from '../kinds'
import { loadSurveyFieldRules } from './surveyFieldRules'

vi.mock('@/common/script/dictionary', () => ({
  dictionary: { options: (list: string) => (list === 'DISASTERLEVEL' ? [{ key: 'B', value: '大型' }] : []) },
}))

const words = await loadSurveyFieldRules(kindByName('滑坡')!)
const { name, show, ifNew } = words

it('the conflict dialog shows survey fields with the names and values of the survey form', () => {
  expect(['TEAM', 'DISASTERLEVEL', 'SURFACELENGTH2', 'SJLY'].map(name)).toEqual([
    '组',
    '灾情等级',
    '控滑结构面2 长度(m)',
    undefined,
  ])
  expect(show('DISASTERLEVEL', 'B')).toBe('大型')
  expect(show('DISASTERLEVEL', '没有这个')).toBe('没有这个')
  expect(show('GROUNDWATERTYPE', 'A,C')).toBe('孔隙水,岩溶水')
  expect(show('TEAM', null)).toBe('')
  expect(ifNew).toContainEqual(expect.arrayContaining(['SURFACETYPE2', 'SURFACELENGTH2']))
})

it('conflicts are shown in the order of the form, with the section of each field', () => {
  const clashes = [['EDITOR'], ['SLIPBEDLITHOLOGY'], ['LANDSLIPLITHOLOGY'], ['TEAM']]
  const choices = conflictChoicesOf(clashes, { TEAM: '1' }, { TEAM: '2' }, {}, words)
  expect(choices.map(({ section, name }) => [section, name])).toEqual([
    ['基本信息', '组'],
    ['滑坡特征 滑体特征', '岩性'],
    ['滑坡特征 滑床特征', '岩性'],
    [undefined, 'EDITOR'],
  ])
})
