/* Turns stored codes into their names. */
import { dictionary } from '@/common/script/dictionary'
import type { Option } from '@/core/options'

/** Options in their order: a list of the server's dictionary, or a fixed list. */
export type OptionSource = { dict: string } | Option[]
export const dict = (dict: string) => ({ dict })

export interface CodeFormat {
  /** Reads the value as one code, even if it contains commas. Otherwise codes joined by "," are read one by one. */
  whole?: true
  /**
   * For a code that is not in the list, shows the code itself or its name in another dictionary. Otherwise it shows
   * nothing.
   */
  unknown?: 'itself' | { dict: string }
}

export function codeNames(from: OptionSource, codes: unknown, { whole, unknown }: CodeFormat = {}): string {
  const known = (code: string, list = from) =>
    Array.isArray(list) ? (list.find(({ key }) => key === code)?.value ?? '') : dictionary.name(list.dict, code)
  const name = (code: string) => known(code) || (unknown === 'itself' ? code : unknown ? known(code, unknown) : '')
  const all = String(codes ?? '').trim()
  return whole || known(all) || !all.includes(',') ? name(all) : all.split(',').map(name).join(',')
}
