import type { Row } from '@/platform/types'
import { hazardGetCall } from './hazardCall'

/** Reads quick reports (速报). */
export class quickReportApi {
  static getNewsobj = hazardGetCall<[id: string], Row | null>('/api/TBL_QUICKREPORTApi/GetFormJson', (keyValue) => ({
    keyValue,
  }))
}
