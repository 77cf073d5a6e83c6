import dayjs from 'dayjs'

/**
 * A date as people here write it ("2024-02-25", "2024/02/25 09:00:00") is local time; the language's own parser takes
 * some of these as UTC. An unreadable value and a day that the calendar lacks give undefined.
 */
export function localDate(value: unknown): Date | undefined {
  if (value instanceof Date || typeof value === 'number') {
    const date = new Date(value)
    return Number.isNaN(date.getTime()) ? undefined : date
  }
  if (typeof value !== 'string' || !value.trim()) return undefined
  const text = value.trim()
  const date = dayjs(text)
  if (!date.isValid()) return undefined
  const written = /^\d{4}[-/](\d{1,2})[-/](\d{1,2})(?!.*(?:Z|[+-]\d\d:?\d\d)$)/i.exec(text)
  if (written && (Number(written[1]) !== date.month() + 1 || Number(written[2]) !== date.date())) return undefined
  return date.toDate()
}

/** When a time from a back-end is. Both write the time of China, whatever zone the phone is set to. */
export function serverTime(value: unknown): Date | undefined {
  const written = timeText(value)
  return written ? new Date(`${written.replace(' ', 'T')}+08:00`) : undefined
}

/** All of it: a remark may begin with a date. */
const TIME = /^\d{4}([-/])\d{1,2}\1\d{1,2}([T ]+\d{1,2}:\d{1,2}(:\d{1,2}(\.\d+)?)?( ?(Z|[+-]\d\d:?\d\d))?)?$/
const NO_SECONDS = /^[^:]+:\d{1,2}$/
/** Whether a server has the time that was sent: each writes it in its own way, some without the seconds. */
export function isSameTime(there: unknown, sent: unknown): boolean {
  const [a, b] = [there, sent].map((value) => String(value ?? '').trim()) as [string, string]
  const parts = NO_SECONDS.test(a) ? 16 : undefined
  return TIME.test(a) && TIME.test(b) && timeText(a).slice(0, parts) === timeText(b).slice(0, parts)
}

/** Servers send a day with a time that says nothing. What is no date stays whole. */
export const dayIn = (text: string): string => text.replace(/^(\d{4}([-/])\d{1,2}\2\d{1,2})[ T].*/, '$1')

/** 2024-03-05; '' for an unreadable date. */
export const dayText = (value: unknown = new Date()): string => format(value, 'YYYY-MM-DD')

/** 2024-03-05 08:09:10; '' for an unreadable date. */
export const timeText = (value: unknown = new Date()): string => format(value, 'YYYY-MM-DD HH:mm:ss')

function format(value: unknown, pattern: string): string {
  const date = localDate(value)
  return date ? dayjs(date).format(pattern) : ''
}
