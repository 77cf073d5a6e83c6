import type { Row } from '@/platform/types'
import { hazardGet } from './hazardCall'

export class quickReportApi {
  static getNewsobj = hazardGet<[id: string], Row | null>('/api/TBL_QUICKREPORTApi/GetFormJson', (keyValue) => ({
    keyValue,
  }))
}
