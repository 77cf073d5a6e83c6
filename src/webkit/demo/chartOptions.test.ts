import { expect, test } from 'vitest'
import { lineOption } from './chartOptions'

test('every key of the records is a line, in the order in which it first appears', () => {
  const { series } = lineOption(
    [
      { name: '一', login: 1 },
      { name: '二', sign: 5, login: 2 },
    ],
    ['red', 'green'],
  ) as { series: { name: string; data: number[]; itemStyle: { color: string } }[] }
  expect(series.map(({ name, data, itemStyle }) => [name, data, itemStyle.color])).toEqual([
    ['login', [1, 2], 'red'],
    // Begins with the first record that has it, under the first category.
    ['sign', [5], 'green'],
  ])
})
