/**
 * Whether two codes are equal. Servers send a code as number or text: 4 and "4" are one code. An absent code equals '',
 * but never 0.
 */
export const sameCode = (a: unknown, b: unknown): boolean => String(a ?? '') === String(b ?? '')
