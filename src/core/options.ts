/** An option of a choice: `key` is stored, `value` is shown. */
export interface Option {
  key: string
  value: string
}

const options = (codes: (n: number) => string) => (names: string) =>
  names.split(' ').map((value, n): Option => ({ key: codes(n), value }))
/** Converts names, separated by spaces, to options with the codes A, B, C and so on. */
export const toOptionsWithLetterCodes = options((n) => String.fromCharCode(65 + n))
/** Converts names to options with the codes 0, 1, 2 and so on. */
export const toOptionsCodedFromZero = options(String)
/** Converts names to options with the codes 1, 2, 3 and so on. */
export const toOptionsCodedFromOne = options((n) => String(n + 1))
/** Converts names to options without codes: the name itself is stored. */
export const optionsWithoutCodes = (names: string): Option[] =>
  names.split(' ').map((name) => ({ key: name, value: name }))
/** Converts options with codes to options without codes: the name itself is stored. */
export const removeOptionCodes = (options: Pick<Option, 'value'>[]): Option[] =>
  options.map(({ value }) => ({ key: value, value }))
