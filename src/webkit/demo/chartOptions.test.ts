import { expect, test } from 'vitest'
import { lineOption } from './chartOptions'

test('a line chart has a line for every key of the records, in order of first appearance', () => {
  const { series } = lineOption(
    [
      { name: '一', login: 1 },
      { name: '二', sign: 5, login: 2 },
    ],
    ['red', 'green'],
  ) as { series: { name: string; data: number[]; itemStyle: { color: string } }[] }
  expect(series.map(({ name, data, itemStyle }) => [name, data, itemStyle.color])).toEqual([
    ['login', [1, 2], 'red'],
    // The values start at the first category, although the first record has no such key.
    ['sign', [5], 'green'],
  ])
})
