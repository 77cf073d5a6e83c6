/* Converts between dates or times as text and the values of picker wheels. */

type Letter = 'y' | 'm' | 'd' | 'H' | 'i' | 's'
const WHEELS: Record<Letter, string> = { y: 'year', m: 'month', d: 'day', H: 'hour', i: 'minute', s: 'second' }
const isLetter = (letter: string): letter is Letter => letter in WHEELS

/** Returns the names of the picker wheels in the given order: "yymmdd" gives year, month, day. */
export const wheelNamesOf = (order: string): string[] => [...new Set([...order].filter(isLetter))].map((l) => WHEELS[l])

/**
 * Returns the values of the picker wheels as text, such as "2021-03-09" for the format "yyyy-mm-dd". `order` is the
 * order of the wheels.
 */
export function formatWheelValues(format: string, order: string, values: string[]): string {
  const wheels = wheelNamesOf(order)
  const value = (letter: Letter) => values[wheels.indexOf(WHEELS[letter])] ?? ''
  return format.replace(/yyyy|mm|dd|HH|ii|ss/g, (part) => value(part[0] as Letter))
}

/**
 * Converts a date or time from text to the values of the picker wheels. `undefined`: the text lacks a part of the
 * format.
 */
export function parseToWheelValues(format: string, order: string, text: string): string[] | undefined {
  const parts = format.match(/yyyy|mm|dd|HH|ii|ss/g) ?? []
  const numbers = text.match(/\d+/g) ?? []
  if (numbers.length < parts.length) return undefined
  const found = new Map(parts.map((part, i) => [WHEELS[part[0] as Letter], numbers[i]!]))
  return wheelNamesOf(order).map((wheel) => found.get(wheel) ?? '')
}

export type DateValue = string | string[]
export function toDateValueText(value: DateValue | undefined, isRange: boolean): string {
  if (isRange) return Array.isArray(value) && value.length === 2 ? value.join(' ~ ') : ''
  return String(value ?? '').replace('T', ' ')
}
