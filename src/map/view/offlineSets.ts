/* Sets of map tiles that the phone keeps: one folder each. */
import type { Files } from '@/platform/types'

export const STORE = '_doc/offLineMap'
export const listSets = (files: Files): Promise<string[]> => files.list(STORE)

/** A set that was not there any more counts as deleted, too. */
export const deleteSet = async (files: Files, name: string): Promise<boolean> =>
  (await files.remove(`${STORE}/${name}`)) || !(await listSets(files)).includes(name)
