/*
 * Ages on a household card, which has up to eight members: the ages are AGE11 to AGE18, the birth dates AGE1 to AGE8.
 */
import type { Row } from '@/platform/types'

const memberNumbers = [1, 2, 3, 4, 5, 6, 7, 8]
const hasValue = (value: unknown) => String(value ?? '').trim() !== ''

/** The ages of a card. A missing age is calculated from the birth date. */
export const agesOf = (card: Row, year = new Date().getFullYear()): Row =>
  Object.fromEntries(
    memberNumbers.map((n) => {
      const [age, born] = [card[`AGE1${n}`], parseInt(card[`AGE${n}`])]
      return [`AGE1${n}`, hasValue(age) || !born ? (age ?? '') : String(year - born)]
    }),
  )

/**
 * Calculates the birth dates of a card from its ages: only the year is known. An age that is not a number keeps the
 * existing birth date. `came`: the card before the user filled it in. If it had a birth date without an age, both are
 * sent back as they were, unless the user has changed the calculated age.
 */
export function birthDatesOf(card: Row, came: Row = {}, year = new Date().getFullYear()): Row {
  const shown = agesOf(came, year)
  return Object.assign(
    {},
    ...memberNumbers.map((n): Row => {
      const [born, age] = [`AGE${n}`, `AGE1${n}`]
      if (!hasValue(came[age]) && hasValue(came[born]) && String(card[age] ?? '') === shown[age])
        return { [born]: came[born], [age]: came[age] ?? '' }
      if (!hasValue(card[age])) return { [born]: '' }
      return { [born]: Number.isInteger(Number(card[age])) ? `${year - Number(card[age])}-01-01` : (card[born] ?? '') }
    }),
  )
}
