/* Titles and display texts of the web pages. */

/** "镇" if `XZQHTitle` was last called for the town picker, "省" if for another picker, '' before the first call. */
export let XZJB = ''

const REGION_LEVELS = ['省', '地/市', '区/县', '街/镇']
/** Returns the title of the region picker for a level: 0 province, 1 city, 2 county, 3 town. */
export function XZQHTitle(level: number): string | undefined {
  const word = REGION_LEVELS[level]
  if (!word) return undefined
  XZJB = level === 3 ? '镇' : '省'
  return `请选择${word}`
}

export const strToArr = (value: string, separator = ',') => (value ? value.split(separator) : undefined)
export const wordLimitTo = (text: string, limit: number) =>
  text.length > limit ? `${text.slice(0, limit - 1)}...` : text
/** Returns the date of "2024-03-02T08:00:00", despite its name. */
export const removeDate = (text: string) => text.split('T')[0]!
/** Replaces the "T" of "2024-03-02T08:00:00" by a space. */
export const removeT = (text: string) => (text ? text.replace('T', ' ') : '')

type Entry = Record<string, unknown>

/**
 * Returns the text for a code from the dictionary `name`; for a list of codes, their texts joined by commas. The codes
 * 1 and "1" are different.
 */
export function valueToText(
  value: unknown,
  dictionaries: Record<string, Entry[]> | undefined,
  name: string,
  keyField = 'value',
  textField = 'text',
): unknown {
  const entries = dictionaries?.[name]
  if (!entries) return '没有字典'
  const textOf = (code: unknown) => entries.findLast((entry) => entry[keyField] === code)?.[textField]
  return Array.isArray(value) ? value.map((code) => textOf(code) ?? '').join(', ') : textOf(value)
}

/** Replaces the codes in records by their texts from dictionaries. A code that is not in the dictionary stays. */
export function setTransform<T extends Entry | Entry[]>(
  list: T,
  translations: { paramName: string; dicName: string }[],
  dictionaries: Record<string, Entry[] | undefined>,
  keyField = 'value',
  textField = 'text',
): T {
  for (const record of [list].flat() as Entry[]) {
    for (const { paramName, dicName } of translations) {
      const value = record[paramName]
      const entries = dictionaries[dicName]
      if (!value && typeof value !== 'number') record[paramName] = undefined
      else if (entries)
        record[paramName] = String(value)
          .split(',')
          .map((code) => entries.findLast((entry) => String(entry[keyField]) === code)?.[textField] ?? code)
          .join(',')
    }
  }
  return list
}
