/**
 * Removes everything from a typed number except digits and one decimal point. Adds "0" before a point at the start.
 * `places` is the maximum number of decimals, from 1 to 6; with any other value the decimals are not limited.
 */
export function cleanNumberText(text: string, places: number): string {
  const [whole, ...rest] = text
    .replace(/^\./, '0.')
    .replace(/[^\d.]/g, '')
    .split('.')
  if (!rest.length) return whole!
  const fraction = rest.join('')
  return `${whole}.${whole && places >= 1 && places <= 6 ? fraction.slice(0, places) : fraction}`
}
