/* How calls of the training back-end are told: the credentials, then a record, and the body whatever the status. */
import { body, endpoint } from '@/common/script/request'
import type { ApiResult, Credentials } from '@/common/types'
import type { Row } from '@/platform/types'

interface Sent<D> {
  /** What is written into the address; nothing else of it by default. */
  address?: (rec: D) => [string, unknown][]
  /** GET: the query; POST: the body; the record itself by default. */
  data?: (rec: D) => unknown
}

export const trainingCall = <T, D = Row>(method: 'GET' | 'POST', path: string, { address, data }: Sent<D> = {}) =>
  endpoint<[as: Credentials, rec: D], ApiResult<T> | undefined>({
    method,
    path,
    address: address && ((_as, rec) => address(rec)),
    data: (_as, rec) => (data ? data(rec) : rec),
    as: (as) => as,
    reply: body,
  })
