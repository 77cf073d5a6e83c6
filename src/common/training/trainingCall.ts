/*
 * Builds the calls to the training back-end. A call takes the credentials and a record, and returns the body of the
 * response, whatever the HTTP status is.
 */
import { responseBody, endpoint } from '@/common/script/request'
import type { ApiResult, Credentials } from '@/common/types'
import type { Row } from '@/platform/types'

interface RequestParts<D> {
  /** Parameters for the URL. By default there are none. */
  query?: (rec: D) => [string, unknown][]
  /** Query of a GET or body of a POST. By default this is the record itself. */
  data?: (rec: D) => unknown
}

export const trainingCall = <T, D = Row>(method: 'GET' | 'POST', path: string, { query, data }: RequestParts<D> = {}) =>
  endpoint<[credentials: Credentials, rec: D], ApiResult<T> | undefined>({
    method,
    path,
    query: query && ((_credentials, rec) => query(rec)),
    data: (_credentials, rec) => (data ? data(rec) : rec),
    credentials: (credentials) => credentials,
    reply: responseBody,
  })
