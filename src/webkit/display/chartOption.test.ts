/*
 * Checks the chart options built from a small data record, field by field, without drawing a
 * chart. Most tests spread changes over one shared record and read the result through an untyped
 * helper; the label and size functions are also called directly.
 */
import { expect, test } from 'vitest'
import { wrapLabel, createChartOption, toCssSize, type ChartRecord } from './chartOption'

/**
 * 17 categories, but only two values and one value in the series, so that missing values occur.
 */
const record: ChartRecord = {
  name: ['滑坡', '崩塌'],
  data: Array.from({ length: 17 }, (_, i) => `第${i}乡`),
  dataValue: [[1, 2], [3]],
}
/* eslint-disable-next-line @typescript-eslint/no-explicit-any -- an option is whatever the library takes */
const option = (given: Partial<ChartRecord>, kind: 'bar' | 'line' | 'pie' = 'bar'): any =>
  createChartOption(given, kind)

test('the chart record controls the line length, rotation and number of the category labels', () => {
  expect(wrapLabel('一二三四五六七八', 3)).toBe('一二三\n四五六\n七八\n')
  expect(wrapLabel('一二三', 3)).toBe('一二三')
  expect(option({ ...record, XaxleArrange: '3' }).xAxis.axisLabel.formatter('一二三四')).toBe('一二三\n四\n')
  // With 17 categories and about 5 labels wanted, the interval is floor(17 / 5) = 3.
  expect(option({ ...record, XaxleInterval: 5 }).xAxis.axisLabel.interval).toBe(3)
  // A rotation of 0 counts as not set and gives the default of 60.
  expect(option({ ...record, XaxleRotate: 0 }).xAxis.axisLabel.rotate).toBe(60)
  expect(option({ ...record, XaxleRotate: 30 }).xAxis.axisLabel.rotate).toBe(30)
})

test('if the chart record has a title but no title style, the chart gets only the text and its position', () => {
  expect(option({ ...record, title: '全年' }).title).toEqual({ text: '全年', left: 'left' })
})

test('the option `top` stacks bars but not lines, and a missing value in a pie chart counts as 0', () => {
  const stacked = { ...record, top: 1 }
  expect(option(stacked).series.map((s: { stack: string }) => s.stack)).toEqual(['总体情况', '总体情况'])
  expect(option(stacked, 'line').series[0].stack).toBeUndefined()
  expect(option(record, 'pie').series.data.slice(0, 3)).toEqual([
    { name: '第0乡', value: 1 },
    { name: '第1乡', value: 2 },
    { name: '第2乡', value: 0 },
  ])
  // Without categories and values the record is incomplete, so its names are dropped too.
  expect(option({ name: ['a'] }).series).toEqual([])
})

// 9 and 10 lie on the two sides of the limit between `rem` and pixels.
test.each([
  [9, '9rem'],
  [10, '10px'],
  ['50%', '50%'],
])('size %s becomes the CSS length %s', (given, text) => expect(toCssSize(given)).toBe(text))
