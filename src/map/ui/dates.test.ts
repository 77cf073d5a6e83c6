import { expect, it } from 'vitest'
import { parseToWheels, dateValueText, wheelNames, formatWheels } from './dates'

it('a date has the given format even if the picker wheels have another order', () => {
  expect(wheelNames('yyyy-mm-dd')).toEqual(['year', 'month', 'day'])
  expect(wheelNames('HHii')).toEqual(['hour', 'minute'])
  expect(formatWheels('yyyy-mm-dd', 'ddmmyy', ['09', '03', '2021'])).toBe('2021-03-09')
  expect(formatWheels('HH:ii:ss', 'HHiiss', ['08', '30', '00'])).toBe('08:30:00')
  expect(parseToWheels('yyyy-mm-dd', 'ddmmyy', '2021-03-09')).toEqual(['09', '03', '2021'])
  expect(parseToWheels('yyyy-mm-dd', 'yymmdd', '')).toBeUndefined()
})

it('a date with a time is displayed without its "T", and a range of dates with " ~ " between them', () => {
  expect(dateValueText('2020-05-01T08:30:00', false)).toBe('2020-05-01 08:30:00')
  expect(dateValueText(['2021-03-01', '2021-03-09'], true)).toBe('2021-03-01 ~ 2021-03-09')
  expect(dateValueText('2021-03-01', true)).toBe('')
})
