import { expect, test } from 'vitest'
import { agesFromBirthDates, birthDatesFromAges } from './ages'

test.each<[string, object, object]>([
  ['a typed age is shown unchanged', { AGE11: '30' }, { AGE11: '30', AGE18: '' }],
  [
    'if a card has only a birth date, the age is calculated from it',
    { AGE8: '1990-05-06 00:00:00' },
    { AGE18: '34', AGE11: '' },
  ],
  ['if a card has neither an age nor a birth date, the age is empty', { AGE3: null }, { AGE13: '' }],
  [
    'if the age on a card is 0, the form shows 0, not an age calculated from the birth date',
    { AGE12: 0, AGE2: '1990-01-01' },
    { AGE12: 0 },
  ],
])('%s', (_, card, ages) => expect(agesFromBirthDates(card, 2024)).toMatchObject(ages))

test('a number as age sets the birth date, an empty age deletes it, and any other text leaves it unchanged', () => {
  const card = { AGE11: '30', AGE18: 2, AGE12: '', AGE2: '1950-01-01', AGE13: '三岁', AGE3: '2021-01-01' }
  expect(birthDatesFromAges(card, { AGE11: '29', AGE1: '1995-05-06' }, 2024)).toMatchObject({
    AGE1: '1994-01-01',
    AGE8: '2022-01-01',
    AGE2: '',
    AGE3: '2021-01-01',
  })
})

test.each<[string, string | number, string, object]>([
  [
    'if the user does not change a calculated age, the stored birth date stays',
    '',
    '53',
    { AGE1: '1971-05-06', AGE11: '' },
  ],
  ['if the user does not change a stored age, the birth date stays', 51, '51', { AGE1: '1971-05-06', AGE11: 51 }],
  [
    'if the user changes a calculated age, the birth date is calculated from the new age',
    '',
    '54',
    { AGE1: '1970-01-01' },
  ],
  ['if the user deletes a calculated age, the birth date is deleted, too', '', '', { AGE1: '' }],
])('%s', (_, storedAge, age, saved) => {
  const baseVersion = { AGE1: '1971-05-06', AGE11: storedAge }
  expect(birthDatesFromAges({ ...baseVersion, AGE11: age }, baseVersion, 2024)).toMatchObject(saved)
})
