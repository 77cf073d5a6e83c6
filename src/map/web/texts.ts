/* Titles and display texts of the web pages. */

/** Level of the region picker that got its title last: "镇" for the town picker, else "省". */
export let XZJB = ''

const REGION_LEVELS = ['省', '地/市', '区/县', '街/镇']
/** Title of the region picker of a level; level 0 is the province. */
export function XZQHTitle(level: number): string | undefined {
  const word = REGION_LEVELS[level]
  if (!word) return undefined
  XZJB = level === 3 ? '镇' : '省'
  return `请选择${word}`
}

export const strToArr = (value: string, separator = ',') => (value ? value.split(separator) : undefined)
export const wordLimitTo = (text: string, limit: number) =>
  text.length > limit ? `${text.slice(0, limit - 1)}...` : text
/** The date part of "2024-03-02T08:00:00". */
export const removeDate = (text: string) => text.split('T')[0]!
export const removeT = (text: string) => (text ? text.replace('T', ' ') : '')

type Entry = Record<string, unknown>

/** Text of a code, or joined texts of a list of codes, from the dictionary `name`. 1 and "1" are different codes. */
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

/** Replaces codes in the records by their texts. A code that the dictionary lacks stays. */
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
