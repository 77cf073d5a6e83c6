/* What an input keeps of typed text. Loaded values never pass here. */
import { halfWidth } from '@/core/degrees'

export const digits = (text: string): string => halfWidth(text).replace(/\D/g, '')

/** Digits and the first point, also that of a Chinese keyboard: 12.3.4a -> 12.34, -5 -> 5, 12。5 -> 12.5. */
export function decimal(text: string): string {
  const [whole, ...rest] = halfWidth(text)
    .replace(/。/g, '.')
    .replace(/[^\d.]/g, '')
    .split('.')
  return rest.length ? `${whole}.${rest.join('')}` : whole
}

/** A number that may hold letters: 5101 0219 900x -> 51010219900x. Some apps copy unseen signs with it. */
export const code = (text: string): string => halfWidth(text).replace(/[\s\p{Cf}]/gu, '')

/** A mobile number is copied with its country, too: +86 138-1234-5678 -> 13812345678. */
export const phone = (text: string): string => digits(text).replace(/^(00)?86(?=1\d{10}$)/, '')

/** A name, or the mobile number that stands for it. */
export const account = (text: string): string =>
  !/\p{L}/u.test(text) && /^1\d{10}$/.test(phone(text)) ? phone(text) : text

/**
 * What an input holds after a key press. Refused characters never appear, and the caret stays where the person types.
 * `most`: so many characters are kept. The attribute "maxlength" would cut what was pasted before its blanks are gone.
 */
export function typedText(event: Event, keep: (text: string) => string, most = Infinity): string {
  const input = event.target as HTMLInputElement
  const { isComposing, data } = event as InputEvent
  // An input method loses its place when somebody else writes; it ends with an event of its own.
  if (isComposing) return input.value
  let text = keep(input.value)
  let before = keep(input.value.slice(0, input.selectionStart ?? undefined))
  // Only what has just come is too much, never what was there.
  const excess = Math.min(text.length - most, keep(data ?? '').length)
  if (excess > 0) {
    const after = text.slice(before.length)
    before = before.slice(0, -excess)
    text = before + after
  }
  if (text !== input.value) {
    input.value = text
    input.setSelectionRange(before.length, before.length)
  }
  return text
}
