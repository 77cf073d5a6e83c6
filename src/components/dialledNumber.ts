/**
 * Returns the number to dial. `undefined`: the text is not exactly one telephone number. More than 15 digits are two
 * numbers.
 */
export function dialledNumber(text: unknown): string | undefined {
  const number = String(text ?? '').replace(/[\s()（）-]/g, '')
  return /^\+?\d{3,15}$/.test(number) ? number : undefined
}
