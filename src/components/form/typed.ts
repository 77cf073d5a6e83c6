/* What an input keeps of typed text. Loaded values never pass here. */
import { localDate } from '@/core/dates'

export const digits = (text: string): string => text.replace(/\D/g, '')

/** Digits and the first point: 12.3.4a -> 12.34, -5 -> 5. */
export function decimal(text: string): string {
  const [whole, ...rest] = text.replace(/[^\d.]/g, '').split('.')
  return rest.length ? `${whole}.${rest.join('')}` : whole
}

/** What an input holds after a key press. Refused characters never appear, and the caret stays where the person types. */
export function typedText(event: Event, keep: (text: string) => string): string {
  const input = event.target as HTMLInputElement
  const text = keep(input.value)
  if (text !== input.value) {
    const caret = Math.max(0, (input.selectionStart ?? text.length) - (input.value.length - text.length))
    input.value = text
    input.setSelectionRange(caret, caret)
  }
  return text
}

// ---- what is said of a text that stays as it was written
const quoted = (value: unknown, fits: (text: string) => boolean, words: string) => {
  const text = String(value ?? '').trim()
  return text && !fits(text) ? `“${text}”${words}` : undefined
}
export const noDate = (value: unknown) =>
  quoted(value, (text) => /^\d{4}/.test(text) && !!localDate(text), '不是2024-03-05这样的日期，将按原样保存')
/** `then`: what becomes of it. */
export const noNumber = (then: string) => (value: unknown) =>
  quoted(value, (text) => !Number.isNaN(Number(text)), `不是数字，${then}`)
