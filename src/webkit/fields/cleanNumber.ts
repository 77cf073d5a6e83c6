/** Keeps only digits and one decimal point. `places` from 1 to 6 limits the decimals; other values don't. */
export function cleanNumber(text: string, places: number): string {
  const [whole, ...rest] = text
    .replace(/^\./, '0.')
    .replace(/[^\d.]/g, '')
    .split('.')
  if (!rest.length) return whole!
  const fraction = rest.join('')
  return `${whole}.${whole && places >= 1 && places <= 6 ? fraction.slice(0, places) : fraction}`
}
