/* After a lost response, a store uses these functions to find out whether the server has saved the record. */
import type { HazardPage, HazardResult } from '@/common/types'
import { isSameTime, readServerTime } from '@/core/dates'
import type { Row } from '@/platform/types'
import { foundRecord, type FoundRecord, type SearchResult } from './store'

const PAGE_SIZE = 50
type Reply<T> = Partial<HazardResult<T>> | undefined

type ReadPage<T> = (page: number, size: number) => Promise<Reply<HazardPage<T>>>

/**
 * The time field by which a list is sorted, newest first, and its value in the record that was sent. Pages with older
 * rows are not read.
 */
type SortedBy = [timeField: string, sentTime: unknown]

/** Reads a list page by page, and returns the first row for which `passes` returns `true`. */
export async function findRowInPages<T extends Row>(
  read: ReadPage<T>,
  passes: (row: T) => boolean,
  [timeField, sentTime]: SortedBy = ['', ''],
): Promise<SearchResult<T>> {
  const sentAt = readServerTime(sentTime)
  // Count a row as older only if it is at least one minute older, because some servers store no seconds.
  const isOlder = (time: Date) => !!sentAt && +time + 60_000 <= +sentAt
  for (let page = 1, readCount = 0; ; page++) {
    const reply = await read(page, PAGE_SIZE)
    if (!reply?.Success) return 'noResponse'
    const rows = reply.Result?.rows ?? []
    const found = rows.find(passes)
    if (found) return found
    readCount += rows.length
    const oldest = readServerTime(rows.at(-1)?.[timeField])
    if (!rows.length || readCount >= (reply.Result?.records ?? 0) || (oldest && isOlder(oldest))) return 'absent'
  }
}

interface KeySearchOptions<T> {
  sortedBy?: SortedBy
  /** Returns the key of a row. Default: `GUID`. */
  keyOf?: (row: T) => unknown
}
/** Like `findRowInPages`, but returns only the key of the row. */
export async function findKeyInPages<T extends Row>(
  read: ReadPage<T>,
  passes: (row: T) => boolean,
  { sortedBy, keyOf = ({ GUID }) => GUID }: KeySearchOptions<T> = {},
): Promise<SearchResult<FoundRecord>> {
  const row = await findRowInPages(read, passes, sortedBy)
  return typeof row === 'string' ? row : foundRecord(keyOf(row))
}

/**
 * Finds a record by the key that the phone gave it, and returns its key. `reply`: the server's response to a request
 * for that key. If the server does not know the key, `findOtherwise` looks for the record: the server may have given
 * the record another key.
 */
export async function findByKeyOr(
  reply: Reply<unknown>,
  recordKey: string,
  findOtherwise: () => Promise<SearchResult<FoundRecord>>,
): Promise<SearchResult<FoundRecord>> {
  if (!reply) return 'noResponse'
  return reply.Success && reply.Result ? { key: recordKey } : findOtherwise()
}

export const isFilled = (value: unknown): boolean => String(value ?? '').trim() !== ''
const isSame = (stored: unknown, sent: unknown) =>
  String(stored ?? '').trim() === String(sent ?? '').trim() || isSameTime(stored, sent)
/**
 * Whether a record on the server is the one that was sent: every field that was filled in has the same value. Other
 * fields may have been added by colleagues, and times may have another format.
 */
export const matchesSent = (stored: Row, sent: Row): boolean =>
  Object.entries(sent).every(([field, value]) => !isFilled(value) || isSame(stored[field], value))
