/* Articles on the prevention of hazards. */
import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import { body200, endpoint, marked, type Marked } from '@/common/script/request'
import { hazardApi } from './hazardApi'

export interface Article {
  GUID: string
  TITLE: string
  /** Spelt as the server spells it. */
  CONTEND: string
  SENDTIME: string
}

export class knowledgeApi {
  static getlist = endpoint<[page: number, rows: number, token: string], HazardResult<HazardPage<Article>> | undefined>(
    {
      method: 'GET',
      path: '/api/TBL_KNOWLEDGE/GetPageListJson',
      data: (page, rows) => ({ page, rows, sord: 'desc', sidx: 'SENDTIME', queryJson: {} }),
      as: (_page, _rows, token) => ({ token }),
      reply: body200,
    },
  )
  static getreport = endpoint<[token: string, article: Omit<Article, 'GUID'>], Marked<HazardResult<SaveResult>>>({
    method: 'POST',
    path: '/api/TBL_KNOWLEDGE/SaveForm',
    address: () => [['keyValue', '']],
    data: (_, { TITLE, CONTEND, SENDTIME }) => ({
      GUID: '',
      TITLE,
      CONTEND,
      SENDTIME,
      SPARE1: '',
      SPARE2: '',
      SPARE3: '',
    }),
    as: (token) => ({ token }),
    reply: marked((reply) => reply),
  })
  static getdetail = endpoint<[token: string, key: string], Marked<HazardResult<Article>>>({
    method: 'GET',
    path: '/api/TBL_KNOWLEDGE/GetFormJson',
    address: (_, keyValue) => [['keyValue', keyValue]],
    as: (token) => ({ token }),
    reply: marked((reply) => reply),
  })
  static getMedia = hazardApi.getMedia
}
