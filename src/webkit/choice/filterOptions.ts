/* Functions that the selects with a filter box share. */
import { toRaw } from 'vue'

// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type OptionRecord = Record<string, any>

/** The record as text. Options with equal text count as the same option. */
export const optionText = (option: unknown): string => JSON.stringify(toRaw(option)) ?? ''

/** The options whose name matches the filter. `undefined`: the filter is no valid regular expression (yet). */
export function filterOptions(options: OptionRecord[], filter: string): OptionRecord[] | undefined {
  if (!filter) return options
  try {
    const pattern = new RegExp(filter, 'i')
    return options.filter(({ name }) => pattern.test(String(name ?? '')))
  } catch {
    return undefined
  }
}

/** Copies name and value of dictionary items into the fields that the selects read. */
export function nameItems(items: OptionRecord[]) {
  for (const item of items) {
    if (item.F_ItemName) item.name = item.F_ItemName
    if (item.F_ItemValue !== undefined && item.F_ItemValue !== '') item.value = item.F_ItemValue
  }
}

/** Replaces each entry by the item with its `subcode`. `undefined`: an entry has no `subcode`. */
export function findItems(entries: OptionRecord[], items: OptionRecord[]): OptionRecord[] | undefined {
  if (entries.some(({ subcode }) => subcode === undefined || subcode === null || subcode === '')) return undefined
  return entries.map((entry) => items.find(({ value }) => String(value) === String(entry.subcode)) ?? entry)
}
