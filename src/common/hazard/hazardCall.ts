/* How calls of the hazard back-end are told: a token, keys in the address, the body of status 200 unless said otherwise. */
import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import type { Reply, Row } from '@/platform/types'
import { body200, callResult, endpoint, type CallResult } from '@/common/script/request'

type Path<A extends unknown[]> = string | ((...a: A) => string)
type Keys<A extends unknown[]> = (...a: A) => Row
type Reader = <T>(r: Reply | undefined) => T | undefined
export type Answered<T> = HazardResult<T> | undefined

const pathOf = <A extends unknown[]>(path: Path<A>): Path<[string, ...A]> =>
  typeof path === 'string' ? path : (_, ...a) => path(...a)
const none = (): Row => ({})

/** The token, then what the record is found by. */
export const hazardGet = <A extends unknown[], T = Row>(path: Path<A>, keys: Keys<A> = none, read: Reader = body200) =>
  endpoint<[token: string, ...A], Answered<T>>({
    method: 'GET',
    path: pathOf(path),
    address: (_, ...a) => Object.entries(keys(...a)),
    as: (token, ..._a) => ({ token }),
    reply: (r, ..._a) => read(r),
  })

export const hazardPost = <A extends unknown[], T = SaveResult>(
  path: Path<A>,
  keys: Keys<A>,
  data: (...a: A) => unknown = none,
  read: Reader = body200,
) =>
  endpoint<[token: string, ...A], Answered<T>>({
    method: 'POST',
    path: pathOf(path),
    address: (_, ...a) => Object.entries(keys(...a)),
    data: (_, ...a) => data(...a),
    as: (token, ..._a) => ({ token }),
    reply: (r, ..._a) => read(r),
  })

/** One page of a list: page and page size come before the token. `query`: sort column and filter. */
export const hazardList = <A extends unknown[]>(
  path: string,
  query: (...a: A) => { sidx: unknown; sord?: 'asc' | 'desc'; queryJson: unknown },
  read: Reader = body200,
) =>
  endpoint<[page: number, rows: number, token: string, ...A], Answered<HazardPage<Row>>>({
    method: 'POST',
    path,
    data: (page, rows, _, ...a) => ({ page, rows, sord: 'desc', ...query(...a) }),
    as: (_page, _rows, token, ..._a) => ({ token }),
    reply: (r, ..._a) => read(r),
  })

/** A page of a list whose query stands in the address. */
export const hazardGetList = <A extends unknown[], P = HazardPage<Row>>(
  path: string,
  query: (...a: A) => Row,
  read: Reader = body200,
) =>
  endpoint<[page: number, rows: number, token: string, ...A], Answered<P>>({
    method: 'GET',
    path,
    data: (page, rows, _, ...a) => ({ page, rows, ...query(...a) }),
    as: (_page, _rows, token, ..._a) => ({ token }),
    reply: (r, ..._a) => read(r),
  })

/** A record that always comes: `success` is status 200, and `data` its body. */
export type CallOutcome<T = Row> = Pick<CallResult, 'success'> & { data: T }
export const outcomeOf = <T>(r: Reply | undefined): CallOutcome<T> => {
  const { success, data } = callResult<T>()(r)
  return { success, data }
}

/** One page of a list whose filter travels in the address as well. */
export const hazardSearch = (path: string, sidx: (filter: Row) => unknown) =>
  endpoint<[page: number, rows: number, token: string, filter: Row], Answered<HazardPage<Row>>>({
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
