/* How a store checks whether a request without a response has arrived. */
import type { HazardPage, HazardResult } from '@/common/types'
import { isSameTime, serverTime } from '@/core/dates'
import type { Row } from '@/platform/types'

const SIZE = 50
type Reply<T> = Partial<HazardResult<T>> | undefined

interface Where<T> {
  /**
   * The time field by which the list is sorted, newest first, and the time that was sent. Older pages need not be read.
   */
  by?: [field: string, sent: unknown]
  key?: (row: T) => unknown
}

/**
 * Returns the key of the first row that passes, in a list that is read page by page. `false`: there is none.
 * `undefined`: a page got no response.
 */
export async function findKeyInPages<T extends Row>(
  read: (page: number, size: number) => Promise<Reply<HazardPage<T>>>,
  passes: (row: T) => boolean,
  { by: [field, sent] = ['', ''], key = ({ GUID }) => GUID }: Where<T> = {},
): Promise<string | false | undefined> {
  const sentAt = serverTime(sent ?? '')
  // Allow a minute, because some servers store no seconds.
  const isOlder = (last: Date) => !!sentAt && +last + 60_000 <= +sentAt
  for (let page = 1, seen = 0; ; page++) {
    const reply = await read(page, SIZE)
    if (!reply?.Success) return undefined
    const rows = reply.Result?.rows ?? []
    const found = rows.find(passes)
    if (found) return String(key(found) ?? '')
    seen += rows.length
    const last = serverTime(rows.at(-1)?.[field] ?? '')
    if (!rows.length || seen >= (reply.Result?.records ?? 0) || (last && isOlder(last))) return false
  }
}

/**
 * Finds a record by the key that the phone gave it. The server may have given it another one: then `otherwise` looks
 * for it.
 */
export async function findByKeyOr(
  reply: Reply<unknown>,
  key: string,
  otherwise: () => Promise<string | false | undefined>,
): Promise<string | false | undefined> {
  return reply?.Success && reply.Result ? key : reply && otherwise()
}

export const isFilled = (value: unknown): boolean => String(value ?? '').trim() !== ''
const isSame = (stored: unknown, sent: unknown) =>
  String(stored ?? '').trim() === String(sent ?? '').trim() || isSameTime(stored, sent)
/**
 * Whether a record has every field that was filled in when it was sent. Additions by colleagues and the format of times
 * make no difference.
 */
export const matchesSent = (stored: Row, sent: Row): boolean =>
  Object.entries(sent).every(([field, value]) => !isFilled(value) || isSame(stored[field], value))
