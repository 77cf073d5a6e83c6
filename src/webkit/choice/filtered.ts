/* What the selects with a filter box have in common. */
import { toRaw } from 'vue'

// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type OptionRecord = Record<string, any>

/** Two records are the same option when they are equal field by field. */
export const serial = (option: unknown): string => JSON.stringify(toRaw(option)) ?? ''

/** Undefined: the filter is no valid expression (yet). */
export function filtered(options: OptionRecord[], filter: string): OptionRecord[] | undefined {
  if (!filter) return options
  try {
    const wanted = new RegExp(filter, 'i')
    return options.filter(({ name }) => wanted.test(String(name ?? '')))
  } catch {
    return undefined
  }
}

/** Dictionary items are shown by the words they are kept with. */
export function nameItems(items: OptionRecord[]) {
  for (const item of items) {
    if (item.F_ItemName) item.name = item.F_ItemName
    if (item.F_ItemValue !== undefined && item.F_ItemValue !== '') item.value = item.F_ItemValue
  }
}

/** Entries that name an item by its code become that item; undefined: one of them names none. */
export function itemsOf(entries: OptionRecord[], items: OptionRecord[]): OptionRecord[] | undefined {
  if (entries.some(({ subcode }) => subcode === undefined || subcode === null || subcode === '')) return undefined
  return entries.map((entry) => items.find(({ value }) => String(value) === String(entry.subcode)) ?? entry)
}
