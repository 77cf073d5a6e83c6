/* Formats and reads times as both back-ends do: in China's time (UTC+8), whatever time zone the machine is in. */

export const minute = 60_000
export const hour = 60 * minute
export const day = 24 * hour

/** The time `fromNow` milliseconds from now, in the form "2024-05-01 09:00:00". */
export const timeText = (fromNow = 0): string =>
  new Date(Date.now() + fromNow + 8 * hour).toISOString().slice(0, 19).replace('T', ' ')
/** Like `timeText`, but with 00 seconds, for planned dates. */
export const wholeMinuteText = (fromNow: number): string => `${timeText(fromNow).slice(0, 16)}:00`
export const dayText = (fromNow = 0): string => timeText(fromNow).slice(0, 10)
/** Converts a time to milliseconds since 1970; NaN if the text is no time. */
export const parseTime = (text: string): number => Date.parse(`${text.replace(' ', 'T')}+08:00`)
/**
 * Returns the date that is `days` days from today, with the time `at`. `at` is a full or half hour, such as 9 or 14.5.
 */
export const timeOnDay = (days: number, at: number): string =>
  `${dayText(days * day)} ${String(Math.trunc(at)).padStart(2, '0')}:${at % 1 ? '30' : '00'}:00`
