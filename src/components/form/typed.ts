/* What is said of a text that stays as it was written. It needs the calendar, which the sign-in does without: keeps.ts. */
import { localDate } from '@/core/dates'

/** Rows of two or three numbers ask for them here. */
export { decimal, digits, typedText } from './keeps'

const quoted = (value: unknown, fits: (text: string) => boolean, words: string) => {
  const text = String(value ?? '').trim()
  return text && !fits(text) ? `“${text}”${words}` : undefined
}
export const noDate = (value: unknown) =>
  quoted(value, (text) => /^\d{4}/.test(text) && !!localDate(text), '不是2024-03-05这样的日期，将按原样保存')
/** `then`: what becomes of it. */
export const noNumber = (then: string) => (value: unknown) =>
  quoted(value, (text) => !Number.isNaN(Number(text)), `不是数字，${then}`)
