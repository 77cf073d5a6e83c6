/** Returns the number to dial. `undefined`: the text is not exactly one telephone number. */
export function dialledNumber(text: unknown): string | undefined {
  const typed = String(text ?? '')
  // Only the last part of a single number has seven digits or more.
  if (/\d{7}\D+\d{7}/.test(typed)) return undefined
  const number = typed.replace(/[\s()（）-]/g, '')
  return /^\+?\d{3,15}$/.test(number) ? number : undefined
}
