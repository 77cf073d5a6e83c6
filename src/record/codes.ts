/* How stored codes are read. */
import { dictionary } from '@/common/script/dictionary'
import type { Option } from '@/core/options'

/** Options in their order: a list of the server's dictionary, or a fixed one. */
export type Source = { dict: string } | Option[]
export const dict = (dict: string) => ({ dict })

export interface Reading {
  /** One code, even with commas in it. Otherwise codes joined by "," are read one by one. */
  whole?: true
  /** What the list lacks shows itself, or its name in this dictionary; otherwise its place stays empty. */
  unknown?: 'itself' | { dict: string }
}

export function namesOf(from: Source, codes: unknown, { whole, unknown }: Reading = {}): string {
  const known = (code: string, list = from) =>
    Array.isArray(list) ? (list.find(({ key }) => key === code)?.value ?? '') : dictionary.name(list.dict, code)
  const name = (code: string) => known(code) || (unknown === 'itself' ? code : unknown ? known(code, unknown) : '')
  const all = String(codes ?? '').trim()
  return whole || known(all) || !all.includes(',') ? name(all) : all.split(',').map(name).join(',')
}
