import { expect, test } from 'vitest'
import { agesOf, birthDatesOf } from './ages'

test.each<[string, object, object]>([
  ['a typed age is shown unchanged', { AGE11: '30' }, { AGE11: '30', AGE18: '' }],
  [
    'an age is calculated if the card has only the birth date',
    { AGE8: '1990-05-06 00:00:00' },
    { AGE18: '34', AGE11: '' },
  ],
  ['an age is empty if the card has neither an age nor a birth date', { AGE3: null }, { AGE13: '' }],
  ['an age of 0 is shown, not an age calculated from the birth date', { AGE12: 0, AGE2: '1990-01-01' }, { AGE12: 0 }],
])('%s', (_, card, ages) => expect(agesOf(card, 2024)).toMatchObject(ages))

test('a save calculates the birth date of each household member from the age', () => {
  const card = { AGE11: '30', AGE18: 2, AGE12: '', AGE2: '1950-01-01', AGE13: '三岁', AGE3: '2021-01-01' }
  expect(birthDatesOf(card, { AGE11: '29', AGE1: '1995-05-06' }, 2024)).toMatchObject({
    AGE1: '1994-01-01',
    AGE8: '2022-01-01',
    AGE2: '',
    AGE3: '2021-01-01',
  })
})

test.each([
  [
    'a birth date without a stored age is kept if the user does not change the calculated age',
    '53',
    { AGE1: '1971-05-06', AGE11: '' },
  ],
  ['a birth date without a stored age is replaced when the user types an age', '54', { AGE1: '1970-01-01' }],
  ['a birth date without a stored age is deleted when the user deletes the calculated age', '', { AGE1: '' }],
])('%s', (_, age, saved) => {
  const baseVersion = { AGE1: '1971-05-06', AGE11: '' }
  expect(birthDatesOf({ ...baseVersion, AGE11: age }, baseVersion, 2024)).toMatchObject(saved)
})
