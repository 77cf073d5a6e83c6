/*
 * Functions that build the calls to the hazard back-end. By default, a call takes the token as its first argument,
 * sends the keys of the record in the URL, and returns the body of a response with status 200.
 */
import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import type { Reply, Row } from '@/platform/types'
import { responseBody200, endpoint, isBusy, type CallResult } from '@/common/script/request'
import { session } from '@/common/script/session'

type Path<A extends unknown[]> = string | ((...a: A) => string)
type Keys<A extends unknown[]> = (...a: A) => Row
/**
 * Converts the response to the return value of the call. `src/common/script/request.ts` has several such functions, for
 * example `responseBody200`.
 */
type Reader<R> = (r: Reply | undefined) => R
export type HazardResponse<T> = HazardResult<T> | undefined

const pathOf = <A extends unknown[]>(path: Path<A>): Path<[string, ...A]> =>
  typeof path === 'string' ? path : (_, ...a) => path(...a)
const noKeys = (): Row => ({})
const defaultReader = responseBody200 as <R>(r: Reply | undefined) => R

/**
 * Builds a GET call. Most of these calls read a record, some delete one. The call takes the token and the keys of the
 * record. If the server is busy, this counts as no response: otherwise a record that was not read would seem to be
 * missing.
 */
export const hazardGetCall = <A extends unknown[], T = Row, R = HazardResponse<T>>(
  path: Path<A>,
  keys: Keys<A> = noKeys,
  read: Reader<R> = defaultReader,
) =>
  endpoint<[token: string, ...A], R>({
    method: 'GET',
    path: pathOf(path),
    query: (_, ...a) => Object.entries(keys(...a)),
    credentials: (token, ..._a) => ({ token }),
    reply: (r, ..._a) => read(isBusy(r) ? undefined : r),
  })

/** Builds a POST call. The call sends `keys` in the URL and `data` in the body. */
export const hazardPostCall = <A extends unknown[], T = SaveResult, R = HazardResponse<T>>(
  path: Path<A>,
  keys: Keys<A>,
  data: (...a: A) => unknown = noKeys,
  read: Reader<R> = defaultReader,
) =>
  endpoint<[token: string, ...A], R>({
    method: 'POST',
    path: pathOf(path),
    query: (_, ...a) => Object.entries(keys(...a)),
    data: (_, ...a) => data(...a),
    credentials: (token, ..._a) => ({ token }),
    reply: (r, ..._a) => read(r),
  })

/** Builds a call that saves a new record. The call has no argument for the token: it uses the token of the session. */
export const hazardAddCall = <T = Row>(path: string) =>
  endpoint<[record: T], HazardResponse<SaveResult>>({
    method: 'POST',
    path,
    query: () => [['keyValue', '']],
    data: (record) => record,
    credentials: session.hazardCredentials,
    reply: responseBody200,
  })

/**
 * Builds a call that reads one page of a list. The call takes the page number, the page size and the token before all
 * other arguments. `query` returns the other fields of the request.
 */
export const hazardPageCall = <A extends unknown[], T = HazardPage<Row>, R = HazardResponse<T>>(
  method: 'GET' | 'POST',
  path: string,
  query: (...a: A) => Row,
  read: Reader<R> = defaultReader,
) =>
  endpoint<[page: number, rows: number, token: string, ...A], R>({
    method,
    path,
    data: (page, rows, _, ...a) => ({ page, rows, ...query(...a) }),
    credentials: (_page, _rows, token, ..._a) => ({ token }),
    reply: (r, ..._a) => read(r),
  })

/**
 * Builds a call that reads one page of a list by POST, in descending order by default. `query` returns the sort column
 * and the filter.
 */
export const hazardSortedPageCall = <A extends unknown[], T = HazardPage<Row>, R = HazardResponse<T>>(
  path: string,
  query: (...a: A) => { sidx: unknown; sord?: 'asc' | 'desc'; queryJson: unknown },
  read?: Reader<R>,
) => hazardPageCall<A, T, R>('POST', path, (...a) => ({ sord: 'desc', ...query(...a) }), read)

/**
 * Return value of calls that return an object even if there was no response. `success`: whether the HTTP status was
 * 200. `data`: the body of such a response, otherwise an empty object or an error message.
 */
export type CallOutcome<T = Row> = Pick<CallResult, 'success'> & { data: T }
export const toCallOutcome = <T>(r: Reply | undefined): CallOutcome<T> =>
  r?.statusCode === 200 ? { success: true, data: r.data } : { success: false, data: {} as T }

/** Builds a call that reads one page of a list and sends the filter both in the URL and in the body. */
export const hazardPageCallWithUrlFilter = (path: string, sidx: (filter: Row) => unknown) =>
  endpoint<[page: number, rows: number, token: string, filter: Row], HazardResponse<HazardPage<Row>>>({
    method: 'POST',
    path,
    query: (_page, _rows, _token, filter) => [['queryJson', JSON.stringify(filter)]],
    data: (page, rows, _token, filter) => ({
      page,
      rows,
      sord: 'desc',
      sidx: sidx(filter),
      queryJson: JSON.stringify(filter),
    }),
    credentials: (_page, _rows, token) => ({ token }),
    reply: responseBody200,
  })
