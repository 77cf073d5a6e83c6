import { expect, it } from 'vitest'
import { parseToWheelValues, toDateValueText, wheelNamesOf, formatWheelValues } from './dates'

it('a date has the given format even if the picker wheels have another order', () => {
  expect(wheelNamesOf('yyyy-mm-dd')).toEqual(['year', 'month', 'day'])
  expect(wheelNamesOf('HHii')).toEqual(['hour', 'minute'])
  expect(formatWheelValues('yyyy-mm-dd', 'ddmmyy', ['09', '03', '2021'])).toBe('2021-03-09')
  expect(formatWheelValues('HH:ii:ss', 'HHiiss', ['08', '30', '00'])).toBe('08:30:00')
  expect(parseToWheelValues('yyyy-mm-dd', 'ddmmyy', '2021-03-09')).toEqual(['09', '03', '2021'])
  expect(parseToWheelValues('yyyy-mm-dd', 'yymmdd', '')).toBeUndefined()
})

it('a date with a time is displayed without its "T", and a range of dates with " ~ " between them', () => {
  expect(toDateValueText('2020-05-01T08:30:00', false)).toBe('2020-05-01 08:30:00')
  expect(toDateValueText(['2021-03-01', '2021-03-09'], true)).toBe('2021-03-01 ~ 2021-03-09')
  expect(toDateValueText('2021-03-01', true)).toBe('')
})
