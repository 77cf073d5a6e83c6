/** One choice out of a list: what is stored, and what is read. */
export interface Option {
  key: string
  value: string
}

const options = (codes: (n: number) => string) => (names: string) =>
  names.split(' ').map((value, n): Option => ({ key: codes(n), value }))
/** Codes A, B, C and so on. */
export const letters = options((n) => String.fromCharCode(65 + n))
/** Codes 0, 1, 2 and so on. */
export const digits = options(String)
/** Codes 1, 2, 3 and so on. */
export const numbered = options((n) => String(n + 1))
/** The names themselves are stored. */
export const names = (names: string): Option[] => names.split(' ').map((name) => ({ key: name, value: name }))
/** Options that are stored by their names instead of their codes. */
export const byName = (options: Pick<Option, 'value'>[]): Option[] =>
  options.map(({ value }) => ({ key: value, value }))
