/** Codes arrive as number or text: 4 and "4" are one code. An absent code is an empty one, and that is never 0. */
export const sameCode = (a: unknown, b: unknown): boolean => String(a ?? '') === String(b ?? '')
