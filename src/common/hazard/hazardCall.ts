/* How calls of the hazard back-end are told: a token, keys in the address, the body of status 200 unless said otherwise. */
import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import type { Reply, Row } from '@/platform/types'
import { body200, callResult, endpoint, type CallResult } from '@/common/script/request'
import { session } from '@/common/script/session'

type Path<A extends unknown[]> = string | ((...a: A) => string)
type Keys<A extends unknown[]> = (...a: A) => Row
/** Any of the readers beside `endpoint()`: a call resolves with what it returns. */
type Reader<R> = (r: Reply | undefined) => R
export type HazardAnswer<T> = HazardResult<T> | undefined

const pathOf = <A extends unknown[]>(path: Path<A>): Path<[string, ...A]> =>
  typeof path === 'string' ? path : (_, ...a) => path(...a)
const none = (): Row => ({})
const usual = body200 as <R>(r: Reply | undefined) => R

/** The token, then what the record is found by. */
export const hazardGet = <A extends unknown[], T = Row, R = HazardAnswer<T>>(
  path: Path<A>,
  keys: Keys<A> = none,
  read: Reader<R> = usual,
) =>
  endpoint<[token: string, ...A], R>({
    method: 'GET',
    path: pathOf(path),
    address: (_, ...a) => Object.entries(keys(...a)),
    as: (token, ..._a) => ({ token }),
    reply: (r, ..._a) => read(r),
  })

export const hazardPost = <A extends unknown[], T = SaveResult, R = HazardAnswer<T>>(
  path: Path<A>,
  keys: Keys<A>,
  data: (...a: A) => unknown = none,
  read: Reader<R> = usual,
) =>
  endpoint<[token: string, ...A], R>({
    method: 'POST',
    path: pathOf(path),
    address: (_, ...a) => Object.entries(keys(...a)),
    data: (_, ...a) => data(...a),
    as: (token, ..._a) => ({ token }),
    reply: (r, ..._a) => read(r),
  })

/** Saves a new record with the token that is valid at the call. */
export const hazardAdd = <T = Row>(path: string) =>
  endpoint<[record: T], HazardAnswer<SaveResult>>({
    method: 'POST',
    path,
    address: () => [['keyValue', '']],
    data: (record) => record,
    as: session.hazard,
    reply: body200,
  })

/** One page of a list: page and page size come before the token. `query`: all else that is sent. */
export const hazardPaged = <A extends unknown[], T = HazardPage<Row>, R = HazardAnswer<T>>(
  method: 'GET' | 'POST',
  path: string,
  query: (...a: A) => Row,
  read: Reader<R> = usual,
) =>
  endpoint<[page: number, rows: number, token: string, ...A], R>({
    method,
    path,
    data: (page, rows, _, ...a) => ({ page, rows, ...query(...a) }),
    as: (_page, _rows, token, ..._a) => ({ token }),
    reply: (r, ..._a) => read(r),
  })

/** The usual one: `query` is the sort column and the filter. */
export const hazardList = <A extends unknown[], T = HazardPage<Row>, R = HazardAnswer<T>>(
  path: string,
  query: (...a: A) => { sidx: unknown; sord?: 'asc' | 'desc'; queryJson: unknown },
  read?: Reader<R>,
) => hazardPaged<A, T, R>('POST', path, (...a) => ({ sord: 'desc', ...query(...a) }), read)

/** A record that always comes: `success` is status 200, and `data` its body. */
export type CallOutcome<T = Row> = Pick<CallResult, 'success'> & { data: T }
export const outcomeOf = <T>(r: Reply | undefined): CallOutcome<T> => {
  const { success, data } = callResult<T>()(r)
  return { success, data }
}

/** One page of a list whose filter travels in the address as well. */
export const hazardSearch = (path: string, sidx: (filter: Row) => unknown) =>
  endpoint<[page: number, rows: number, token: string, filter: Row], HazardAnswer<HazardPage<Row>>>({
    method: 'POST',
    path,
    address: (_page, _rows, _token, filter) => [['queryJson', JSON.stringify(filter)]],
    data: (page, rows, _token, filter) => ({
      page,
      rows,
      sord: 'desc',
      sidx: sidx(filter),
      queryJson: JSON.stringify(filter),
    }),
    as: (_page, _rows, token) => ({ token }),
    reply: body200,
  })
