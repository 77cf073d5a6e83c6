/* Sets of map tiles that the phone keeps: one folder each. */
import type { Files } from '@/platform/types'

export const STORE = '_doc/offLineMap'

/** Names in the order of the store; none when it cannot be read. */
export const listSets = async (files: Files): Promise<string[]> =>
  (await files.list(STORE).catch(() => [])).map((path) => path.replace(/\/$/, '').split('/').at(-1)!)

/** '' when the set is gone, else why it is not. */
export async function deleteSet(files: Files, name: string): Promise<string> {
  const failed = '删除失败，请重试'
  try {
    if (await files.remove(`${STORE}/${name}`)) return ''
    // One that had gone already is no failure.
    return (await listSets(files)).includes(name) ? failed : ''
  } catch (error) {
    return (error as Error).message || failed
  }
}
