/*
 * Ages on the card of a household with up to eight members. The fields AGE11 to AGE18 are the ages, AGE1 to AGE8 the
 * birth dates.
 */
import type { Row } from '@/platform/types'

const memberNumbers = [1, 2, 3, 4, 5, 6, 7, 8]
const hasValue = (value: unknown) => String(value ?? '').trim() !== ''

/** Returns the ages on a card. Calculates a missing age from the birth date. */
export const agesFromBirthDates = (card: Row, year = new Date().getFullYear()): Row =>
  Object.fromEntries(
    memberNumbers.map((n) => {
      const [age, born] = [card[`AGE1${n}`], parseInt(card[`AGE${n}`])]
      return [`AGE1${n}`, hasValue(age) || !born ? (age ?? '') : String(year - born)]
    }),
  )

/**
 * Calculates the birth dates on a card from the ages. Only the year is known, so each date is 1 January. An empty age
 * deletes the birth date. If an age is not a number, the existing birth date stays. `baseVersion`: the card before the
 * user edited it. If the user has not changed an age, both stored fields stay: the birth date may have a month and a day.
 */
export function birthDatesFromAges(card: Row, baseVersion: Row = {}, year = new Date().getFullYear()): Row {
  const shown = agesFromBirthDates(baseVersion, year)
  return Object.assign(
    {},
    ...memberNumbers.map((n): Row => {
      const [born, age] = [`AGE${n}`, `AGE1${n}`]
      if (hasValue(baseVersion[born]) && String(card[age] ?? '') === String(shown[age]))
        return { [born]: baseVersion[born], [age]: baseVersion[age] ?? '' }
      if (!hasValue(card[age])) return { [born]: '' }
      return { [born]: Number.isInteger(Number(card[age])) ? `${year - Number(card[age])}-01-01` : (card[born] ?? '') }
    }),
  )
}
