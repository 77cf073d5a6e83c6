/* Articles on the prevention of hazards. */
import type { HazardPage, HazardResult, SaveResult } from '@/common/types'
import { hazardApi } from './hazardApi'
import { hazardGetCall, hazardPageCall, hazardPostCall } from './hazardCall'
import { toSuccessReply } from '@/common/script/request'

export interface Article {
  GUID: string
  TITLE: string
  /** The text of the article. The name is misspelt on the server. */
  CONTEND: string
  SENDTIME: string
}

const TABLE = '/api/TBL_KNOWLEDGE'

export class knowledgeApi {
  static getlist = hazardPageCall<[], HazardPage<Article>>('GET', `${TABLE}/GetPageListJson`, () => ({
    sord: 'desc',
    sidx: 'SENDTIME',
    queryJson: {},
  }))
  static getreport = hazardPostCall(
    `${TABLE}/SaveForm`,
    (_article: Omit<Article, 'GUID'>) => ({ keyValue: '' }),
    ({ TITLE, CONTEND, SENDTIME }) => ({
      GUID: '',
      TITLE,
      CONTEND,
      SENDTIME,
      SPARE1: '',
      SPARE2: '',
      SPARE3: '',
    }),
    toSuccessReply<HazardResult<SaveResult>>((reply) => reply),
  )
  static getdetail = hazardGetCall(
    `${TABLE}/GetFormJson`,
    (keyValue: string) => ({ keyValue }),
    toSuccessReply<HazardResult<Article>>((reply) => reply),
  )
  static getMedia = hazardApi.getMedia
}
