/*
 * The saves that are running. The user can leave a page during its save, and open the same record again. The new page
 * then waits until that save has ended, so that a record is open in one page at a time.
 */
import { session } from '@/common/script/session'
import { withTimeout } from '@/core/withTimeout'
import type { Page, PageRef, Row } from '@/platform/types'
import { reloadObstacles } from '@/platform/update'
import { skipRestoreQuestion } from './restoreQuestion'

const WAITING = '上次的保存还没有结束，请稍候...'
/** A save counts as ended after this time, so that its record can be opened again in any case. */
const LONGEST_SAVE_MS = 5 * 60_000

interface RunningSave {
  page: PageRef
  userId: string
  keys: string[]
  /** Resolves with the record as it is after the save. `undefined`: the page does not know it. */
  end: Promise<Row | undefined>
}
const runningSaves = new Set<RunningSave>()
reloadObstacles.add(() => runningSaves.size > 0)
/** Whether the page is saving. After it was closed, a page may change drafts only as long as this is true. */
export const isSaving = (page: PageRef): boolean => [...runningSaves].some((save) => save.page === page)
/** Whether a save of the signed-in user is running, on an open or a closed page. */
export const hasRunningSave = (): boolean => [...runningSaves].some(({ userId }) => userId === session.userId())

/**
 * Tracks a save until `finish` has ended, and returns it. `keys`: storage keys of drafts, and other keys that identify
 * the record. `finish` is called after the save, and returns the record for a page that has waited.
 */
export function trackSave<T>(
  page: PageRef,
  keys: string[],
  save: Promise<T>,
  finish: () => Promise<Row | undefined>,
): Promise<T> {
  const whole = save.catch(() => undefined).then(() => finish())
  const end = withTimeout(LONGEST_SAVE_MS, whole).catch(() => undefined)
  const running = { page, userId: session.userId(), keys: keys.filter(Boolean), end }
  runningSaves.add(running)
  void end.then(() => runningSaves.delete(running))
  return save
}

const POINT = 'point:'
/**
 * Key of a hazard point, whose data several forms show. These forms wait for each other, but each has drafts of its own.
 */
export const pointKey = (code: unknown): string => (code ? `${POINT}${code}` : '')

function findSaves(page: PageRef, keys: string[]): RunningSave[] {
  const saves = [...runningSaves]
  // A page that is saving ignores later saves: they wait for this one, and the two would wait for each other.
  const ownSave = saves.findLastIndex((save) => save.page === page)
  return (ownSave < 0 ? saves : saves.slice(0, ownSave)).filter(
    (save) => save.page !== page && save.userId === session.userId() && save.keys.some((key) => keys.includes(key)),
  )
}
/** Whether another page is saving a record with one of these keys. */
export const isSavedElsewhere = (page: PageRef, keys: string[]): boolean => findSaves(page, keys).length > 0
/**
 * Waits until no other page is saving a record with one of these keys. Then returns the saved record, as far as it is
 * known. If the save of this very record has failed, the page restores its input without a question. `undefined`: there
 * was no such save.
 */
export async function waitForSaves(page: Page, keys: string[]): Promise<Row | undefined> {
  const saves = findSaves(page.ref, keys)
  if (!saves.length) return undefined
  const records = await Promise.all(saves.map(({ end }) => end)).finally(page.loading(WAITING))
  const isOfRecord = (key: string) => !key.startsWith(POINT) && keys.includes(key)
  if (saves.some((save) => save.keys.some(isOfRecord))) skipRestoreQuestion(page.ref)
  return Object.assign({}, ...records)
}
