/** Digits with at most one point; `places`, 1 to 6, cuts the fraction. */
export function cleanNumber(text: string, places: number): string {
  const [whole, ...rest] = text
    .replace(/^\./, '0.')
    .replace(/[^\d.]/g, '')
    .split('.')
  if (!rest.length) return whole!
  const fraction = rest.join('')
  return `${whole}.${whole && places >= 1 && places <= 6 ? fraction.slice(0, places) : fraction}`
}
