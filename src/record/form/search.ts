/* How a store looks for what was sent from here and never answered. */
import type { HazardPage, HazardResult } from '@/common/types'
import { isSameTime, serverTime } from '@/core/dates'
import type { Row } from '@/platform/types'

const SIZE = 50
type Reply<T> = Partial<HazardResult<T>> | undefined

interface Where<T> {
  /** The list is sorted by this time, the newest first, and what was sent has that one: nobody reads what is older. */
  by?: [field: string, sent: unknown]
  key?: (row: T) => unknown
}

/** The key of the first row that passes, in a list that comes page by page. Nothing: a page got no answer. */
export async function keyInPages<T extends Row>(
  read: (page: number, size: number) => Promise<Reply<HazardPage<T>>>,
  passes: (row: T) => boolean,
  { by: [field, sent] = ['', ''], key = ({ GUID }) => GUID }: Where<T> = {},
): Promise<string | false | undefined> {
  const from = serverTime(sent ?? '')
  // Some servers write no seconds.
  const isOlder = (last: Date) => !!from && +last + 60_000 <= +from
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

/** A record under the key of this phone, or else as `otherwise` finds it: the server may have given it another one. */
export async function keyOr(
  reply: Reply<unknown>,
  key: string,
  otherwise: () => Promise<string | false | undefined>,
): Promise<string | false | undefined> {
  return reply?.Success && reply.Result ? key : reply && otherwise()
}

export const isFilled = (value: unknown): boolean => String(value ?? '').trim() !== ''
const isSame = (there: unknown, sent: unknown) =>
  String(there ?? '').trim() === String(sent ?? '').trim() || isSameTime(there, sent)
/**
 * Whether a record has all that was filled in when it was sent; what others have added is no reason against it. Servers
 * write times in their own way.
 */
export const holds = (there: Row, sent: Row): boolean =>
  Object.entries(sent).every(([field, value]) => !isFilled(value) || isSame(there[field], value))
