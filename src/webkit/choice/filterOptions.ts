/* Functions that all selects with a text filter use. */
import { toRaw } from 'vue'

// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type OptionRecord = Record<string, any>

/** Returns an option as JSON text. Two options with equal text count as the same option. */
export const optionAsJson = (option: unknown): string => JSON.stringify(toRaw(option)) ?? ''

/**
 * Returns the options whose name matches the filter. `undefined`: the filter is no valid regular expression, for
 * example because the user is still typing.
 */
export function filterOptions(options: OptionRecord[], filter: string): OptionRecord[] | undefined {
  if (!filter) return options
  try {
    const pattern = new RegExp(filter, 'i')
    return options.filter(({ name }) => pattern.test(String(name ?? '')))
  } catch {
    return undefined
  }
}

/** Copies the name and the value of dictionary items into the fields `name` and `value`, which the selects use. */
export function addNameAndValueFields(items: OptionRecord[]) {
  for (const item of items) {
    if (item.F_ItemName) item.name = item.F_ItemName
    if (item.F_ItemValue !== undefined && item.F_ItemValue !== '') item.value = item.F_ItemValue
  }
}

/**
 * Returns for each entry the item whose `value` equals the `subcode` of the entry, or the entry itself if there is no
 * such item. Returns `undefined` if any entry has no `subcode`.
 */
export function findItemsBySubcode(entries: OptionRecord[], items: OptionRecord[]): OptionRecord[] | undefined {
  if (entries.some(({ subcode }) => subcode === undefined || subcode === null || subcode === '')) return undefined
  return entries.map((entry) => items.find(({ value }) => String(value) === String(entry.subcode)) ?? entry)
}
