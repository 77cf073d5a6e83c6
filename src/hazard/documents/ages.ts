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

/** A birth date of which only the year is known. What is no number keeps the date that was there. */
export const birthDatesOf = (card: Row, year = new Date().getFullYear()): Row =>
  Object.fromEntries(
    slots.map((n) => {
      const age = card[`AGE1${n}`]
      if (!holds(age)) return [`AGE${n}`, '']
      return [`AGE${n}`, Number.isInteger(Number(age)) ? `${year - Number(age)}-01-01` : (card[`AGE${n}`] ?? '')]
    }),
  )
