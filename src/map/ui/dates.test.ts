import { expect, it } from 'vitest'
import { readBack, shownText, wheelsOf, written } from './dates'

it('a date is written in its format, whatever the order of the wheels', () => {
  expect(wheelsOf('yyyy-mm-dd')).toEqual(['year', 'month', 'day'])
  expect(wheelsOf('HHii')).toEqual(['hour', 'minute'])
  expect(written('yyyy-mm-dd', 'ddmmyy', ['09', '03', '2021'])).toBe('2021-03-09')
  expect(written('HH:ii:ss', 'HHiiss', ['08', '30', '00'])).toBe('08:30:00')
  expect(readBack('yyyy-mm-dd', 'ddmmyy', '2021-03-09')).toEqual(['09', '03', '2021'])
  expect(readBack('yyyy-mm-dd', 'yymmdd', '')).toBeUndefined()
})

it('a time is shown without its "T", and a range of dates with " ~ "', () => {
  expect(shownText('2020-05-01T08:30:00', false)).toBe('2020-05-01 08:30:00')
  expect(shownText(['2021-03-01', '2021-03-09'], true)).toBe('2021-03-01 ~ 2021-03-09')
  expect(shownText('2021-03-01', true)).toBe('')
})
