/* Business dictionaries of the hazard side: dictionary code -> item value -> item name. */
import { existsSync } from 'node:fs'

type Dictionaries = Record<string, Record<string, string>>

const file = new URL('./seed/dictionaries.ts', import.meta.url)
export const dictionaries: Dictionaries = existsSync(file)
  ? ((await import(file.href)) as { dictionaries: Dictionaries }).dictionaries
  : {}

/** The n-th item value of a dictionary, counted round when there are fewer. */
export function itemOf(code: string, n: number): string {
  const values = Object.keys(dictionaries[code] ?? {})
  return values.length ? values[n % values.length] : ''
}
