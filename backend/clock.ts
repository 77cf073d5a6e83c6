/* Times as both back-ends write them: Chinese local time, whatever the machine's own. */

export const minute = 60_000
export const hour = 60 * minute
export const day = 24 * hour

/** 2024-05-01 09:00:00, so many milliseconds from now. */
export const timeText = (fromNow = 0): string =>
  new Date(Date.now() + fromNow + 8 * hour).toISOString().slice(0, 19).replace('T', ' ')
/** The same at the full minute, as people plan. */
export const planText = (fromNow: number): string => `${timeText(fromNow).slice(0, 16)}:00`
export const dayText = (fromNow = 0): string => timeText(fromNow).slice(0, 10)
/** Milliseconds; NaN for a text that is no time. */
export const timeOf = (text: string): number => Date.parse(`${text.replace(' ', 'T')}+08:00`)
/** So many days from today, at a full or half hour: 9, 14.5 */
export const dayAt = (days: number, at: number): string =>
  `${dayText(days * day)} ${String(Math.trunc(at)).padStart(2, '0')}:${at % 1 ? '30' : '00'}:00`
