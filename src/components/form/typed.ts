/* What an input keeps of typed text. Loaded values never pass here. */

export const digits = (text: string): string => text.replace(/\D/g, '')

/** Digits and the first point: 12.3.4a -> 12.34, -5 -> 5. */
export function decimal(text: string): string {
  const [whole, ...rest] = text.replace(/[^\d.]/g, '').split('.')
  return rest.length ? `${whole}.${rest.join('')}` : whole
}
