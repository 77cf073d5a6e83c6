import { expect, test } from 'vitest'
import { lineOption } from './chartOptions'

test('a line chart has one line for every key that occurs in the records', () => {
  const { series } = lineOption(
    [
      { name: '一', login: 1 },
      { name: '二', sign: 5, login: 2 },
    ],
    ['red', 'green'],
  ) as { series: { name: string; data: number[]; itemStyle: { color: string } }[] }
  expect(series.map(({ name, data, itemStyle }) => [name, data, itemStyle.color])).toEqual([
    ['login', [1, 2], 'red'],
    // Missing values are not filled in, so the value of the second record is the first value of this line.
    ['sign', [5], 'green'],
  ])
})
