import type { Row } from '@/platform/types'
import { hazardGetCall } from './hazardCall'

export class quickReportApi {
  static getNewsobj = hazardGetCall<[id: string], Row | null>('/api/TBL_QUICKREPORTApi/GetFormJson', (keyValue) => ({
    keyValue,
  }))
}
