/* Filters for typed text. Each filter returns only the characters that are valid in its input. Values loaded from a
   server are never filtered. */
import { toHalfWidth } from '@/core/halfWidth'

export const keepDigits = (text: string): string => toHalfWidth(text).replace(/\D/g, '')

/**
 * Keeps the digits and the first decimal point, which may also be a Chinese full stop: 12.3.4a -> 12.34, -5 -> 5, 12。5
 * -> 12.5.
 */
export function keepDecimal(text: string): string {
  const [whole, ...rest] = toHalfWidth(text)
    .replace(/。/g, '.')
    .replace(/[^\d.]/g, '')
    .split('.')
  return rest.length ? `${whole}.${rest.join('')}` : whole
}

/**
 * Removes blanks from a code of digits and letters: 5101 0219 900x -> 51010219900x. Also removes invisible characters,
 * which some apps add to copied text.
 */
export const removeBlanksFromCode = (text: string): string => toHalfWidth(text).replace(/[\s\p{Cf}]/gu, '')

/** Filters a mobile number, which may be copied with its country code: +86 138-1234-5678 -> 13812345678. */
export const cleanPhoneNumber = (text: string): string => keepDigits(text).replace(/^(00)?86(?=1\d{10}$)/, '')

/** Filters the name of an account. If the name is a mobile number, keeps only the digits, without the country code. */
export const cleanAccountName = (text: string): string =>
  !/\p{L}/u.test(text) && /^1\d{10}$/.test(cleanPhoneNumber(text)) ? cleanPhoneNumber(text) : text

/**
 * Removes invalid characters from an input after each change, and returns the remaining text. The caret stays where the
 * user types. The attribute `maxlength` can't replace `maxLength`, because the browser would cut pasted text before the
 * blanks are removed.
 */
export function filterInput(event: Event, filter: (text: string) => string, maxLength = Infinity): string {
  const input = event.target as HTMLInputElement
  const { isComposing, data } = event as InputEvent
  // Don't change the text while an input method is composing: this would break its input. Another event follows when
  // the input method has finished.
  if (isComposing) return input.value
  let text = filter(input.value)
  let beforeCaret = filter(input.value.slice(0, input.selectionStart ?? undefined))
  // If the text gets too long, cut only the characters that were just typed or pasted, never the earlier text.
  const excess = Math.min(text.length - maxLength, filter(data ?? '').length)
  if (excess > 0) {
    const afterCaret = text.slice(beforeCaret.length)
    beforeCaret = beforeCaret.slice(0, -excess)
    text = beforeCaret + afterCaret
  }
  if (text !== input.value) {
    input.value = text
    input.setSelectionRange(beforeCaret.length, beforeCaret.length)
  }
  return text
}
