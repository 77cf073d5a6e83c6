import dayjs from 'dayjs'

/**
 * Reads a date in local time, as Chinese users write it: "2024-02-25" or "2024/02/25 09:00:00". JavaScript's own parser
 * reads some of these as UTC. `undefined`: the text is no date, or the calendar doesn't have this day.
 */
export function parseLocalDate(value: unknown): Date | undefined {
  if (value instanceof Date || typeof value === 'number') {
    const date = new Date(value)
    return Number.isNaN(date.getTime()) ? undefined : date
  }
  if (typeof value !== 'string' || !value.trim()) return undefined
  const text = value.trim()
  const date = dayjs(text)
  if (!date.isValid()) return undefined
  const dateParts = /^\d{4}[-/](\d{1,2})[-/](\d{1,2})(?!.*(?:Z|[+-]\d\d:?\d\d)$)/i.exec(text)
  if (dateParts && (Number(dateParts[1]) !== date.month() + 1 || Number(dateParts[2]) !== date.date())) return undefined
  return date.toDate()
}

/**
 * Converts a time from a back-end to a `Date`. Both back-ends send China's time, whatever time zone the phone is in.
 * `undefined`: the text is no time, or the server has left the time out.
 */
export function readServerTime(value: unknown): Date | undefined {
  const localText = timeText(value ?? '')
  return localText ? new Date(`${localText.replace(' ', 'T')}+08:00`) : undefined
}

/**
 * Matches a date, with or without a time, but no longer text: `isSameTime` also gets remarks, and a remark may begin
 * with a date.
 */
const TIME = /^\d{4}([-/])\d{1,2}\1\d{1,2}([T ]+\d{1,2}:\d{1,2}(:\d{1,2}(\.\d+)?)?( ?(Z|[+-]\d\d:?\d\d))?)?$/
const WITHOUT_SECONDS = /^[^:]+:\d{1,2}$/
/**
 * Whether a time from the server equals the time that was sent to it. The two times may have different formats. If the
 * server returns no seconds, the seconds are ignored.
 */
export function isSameTime(received: unknown, sent: unknown): boolean {
  const [a, b] = [received, sent].map((value) => String(value ?? '').trim()) as [string, string]
  const comparedLength = WITHOUT_SECONDS.test(a) ? 16 : undefined
  return TIME.test(a) && TIME.test(b) && timeText(a).slice(0, comparedLength) === timeText(b).slice(0, comparedLength)
}

/** Removes the time from a date, because servers send days with a meaningless time. Other text stays unchanged. */
export const removeTime = (text: string): string => text.replace(/^(\d{4}([-/])\d{1,2}\2\d{1,2})[ T].*/, '$1')

/** Formats a date as 2024-03-05; '' for an unreadable date. */
export const dayText = (value: unknown = new Date()): string => format(value, 'YYYY-MM-DD')

/** Formats a date as 2024-03-05 08:09:10; '' for an unreadable date. */
export const timeText = (value: unknown = new Date()): string => format(value, 'YYYY-MM-DD HH:mm:ss')

function format(value: unknown, pattern: string): string {
  const date = parseLocalDate(value)
  return date ? dayjs(date).format(pattern) : ''
}
