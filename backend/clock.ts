/* Formats and reads times as both back-ends do: in China's time (UTC+8), whatever time zone the machine is in. */

export const MINUTE_MS = 60_000
export const HOUR_MS = 60 * MINUTE_MS
export const DAY_MS = 24 * HOUR_MS

/** The time `fromNow` milliseconds from now, in the form "2024-05-01 09:00:00". */
export const timeFromNow = (fromNow = 0): string =>
  new Date(Date.now() + fromNow + 8 * HOUR_MS).toISOString().slice(0, 19).replace('T', ' ')
/** Like `timeFromNow`, but with 00 seconds, for planned dates. */
export const wholeMinuteFromNow = (fromNow: number): string => `${timeFromNow(fromNow).slice(0, 16)}:00`
export const dayFromNow = (fromNow = 0): string => timeFromNow(fromNow).slice(0, 10)
/** Converts a time to milliseconds since 1970; NaN if the text is no time. */
export const parseTime = (text: string): number => Date.parse(`${text.replace(' ', 'T')}+08:00`)
/**
 * Returns the date that is `days` days from today, with the time `at`. `at` is a full or half hour, such as 9 or 14.5.
 */
export const timeOnDay = (days: number, at: number): string =>
  `${dayFromNow(days * DAY_MS)} ${String(Math.trunc(at)).padStart(2, '0')}:${at % 1 ? '30' : '00'}:00`
