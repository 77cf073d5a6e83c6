/* Turns stored codes into their names. */
import { dictionary } from '@/common/script/dictionary'
import type { Option } from '@/core/options'

/** Where options come from: a list of the server's dictionary, or a fixed list. */
export type CodeList = { dict: string } | Option[]
/** Refers to a list of the server's dictionary, such as `dict('DISASTERLEVEL')`. */
export const dict = (dict: string) => ({ dict })

export interface CodeFormat {
  /** Reads the value as a single code. By default, "1,3" is read as two codes, unless the list has a code "1,3". */
  isSingleCode?: true
  /**
   * What to show for a code that is not in the list: the code itself, or its name in another dictionary. Default:
   * nothing.
   */
  unknown?: 'itself' | { dict: string }
}

export function namesOfCodes(
  from: CodeList,
  codes: unknown,
  { isSingleCode: whole, unknown }: CodeFormat = {},
): string {
  const known = (code: string, list = from) =>
    Array.isArray(list) ? (list.find(({ key }) => key === code)?.value ?? '') : dictionary.name(list.dict, code)
  const name = (code: string) => known(code) || (unknown === 'itself' ? code : unknown ? known(code, unknown) : '')
  const all = String(codes ?? '').trim()
  return whole || known(all) || !all.includes(',') ? name(all) : all.split(',').map(name).join(',')
}
