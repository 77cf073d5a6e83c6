/* News of the hazard side. Notices are the news of one category. */
import type { HazardPage, SaveResult } from '@/common/types'
import type { Row } from '@/platform/types'
import { toResultOrEmpty, endpoint, type ResultOrEmpty } from './request'

export interface News {
  F_NewsId: string
  F_FullHead: string
  /** Text of the article, as HTML. */
  F_NewsContent: string
  F_AuthorName: string
  F_CreateDate: string
  F_ReleaseTime: string
  F_Image: string
  F_Category: string
  F_CategoryId: string
}
/**
 * Every filter is optional, and the dates are passed on as plain strings without parsing or a
 * check of their order.
 */
export interface NewsFilter {
  KeyWord?: string
  STARTTIME?: string
  ENDTIME?: string
  CategoryId?: string
}

export class infoDisclosure {
  static getNewsList = endpoint<
    [page: number, rows: number, token: string, filter: NewsFilter],
    ResultOrEmpty<HazardPage<News>>
  >({
    method: 'POST',
    path: '/api/NewsApi/GetPageList',
    // Only these four filter keys are passed on. `JSON.stringify` leaves out those that are
    // `undefined`, so `{ KeyWord: 'rain' }` becomes `{"KeyWord":"rain"}`. The sort order is fixed
    // here: latest release time first.
    data: (page, rows, _, { KeyWord, STARTTIME, ENDTIME, CategoryId }) => ({
      page,
      rows,
      sord: 'desc',
      sidx: 'F_ReleaseTime',
      queryJson: JSON.stringify({ KeyWord, STARTTIME, ENDTIME, CategoryId }),
    }),
    // The token is the third argument here, but the first in the other two calls.
    credentials: (_page, _rows, token) => ({ token }),
    reply: toResultOrEmpty,
  })
  static SaveForm = endpoint<[token: string, record: Row], ResultOrEmpty<SaveResult>>({
    method: 'POST',
    path: '/api/NewsApi/SaveForm',
    query: () => [['keyValue', '']],
    data: (_, record) => record,
    credentials: (token) => ({ token }),
    reply: toResultOrEmpty,
  })
  /**
   * Both arguments are strings, so the compiler doesn't notice if a caller swaps the token and the
   * key.
   */
  static getDetail = endpoint<[token: string, key: string], ResultOrEmpty<News>>({
    method: 'GET',
    path: '/api/NewsApi/GetEntity',
    query: (_, keyValue) => [['keyValue', keyValue]],
    credentials: (token) => ({ token }),
    reply: toResultOrEmpty,
  })
}
