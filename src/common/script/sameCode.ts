/**
 * Whether two codes are equal. Servers send a code as a number or as text, so 4 and "4" are the same code. A missing
 * code equals '', but not 0.
 */
export const isSameCode = (a: unknown, b: unknown): boolean => String(a ?? '') === String(b ?? '')
