/* The card of a household holds up to eight members: their ages as AGE11 to AGE18, their birth dates as AGE1 to AGE8. */
import type { Row } from '@/platform/types'

const slots = [1, 2, 3, 4, 5, 6, 7, 8]
const holds = (value: unknown) => String(value ?? '').trim() !== ''

/** The ages of a card; one that is missing follows from the birth date. */
export const agesOf = (card: Row, year = new Date().getFullYear()): Row =>
  Object.fromEntries(
    slots.map((n) => {
      const [age, born] = [card[`AGE1${n}`], parseInt(card[`AGE${n}`])]
      return [`AGE1${n}`, holds(age) || !born ? (age ?? '') : String(year - born)]
    }),
  )

/**
 * The birth dates of a card, worked out of its ages: only the year is known. What is no number keeps the date that was
 * there. `came`: the card before it was filled in. An age that it lacked and nobody has changed since goes back as it
 * came, with its birth date.
 */
export function birthDatesOf(card: Row, came: Row = {}, year = new Date().getFullYear()): Row {
  const shown = agesOf(came, year)
  return Object.assign(
    {},
    ...slots.map((n): Row => {
      const [born, age] = [`AGE${n}`, `AGE1${n}`]
      if (!holds(came[age]) && holds(came[born]) && String(card[age] ?? '') === shown[age])
        return { [born]: came[born], [age]: came[age] ?? '' }
      if (!holds(card[age])) return { [born]: '' }
      return { [born]: Number.isInteger(Number(card[age])) ? `${year - Number(card[age])}-01-01` : (card[born] ?? '') }
    }),
  )
}
