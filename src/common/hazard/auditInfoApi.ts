import { auditInfoCalls } from '@/common/uncalled/hazardCalls'
import { hazardPostCall, hazardPageCallWithUrlFilter } from './hazardCall'

/** The decision of an approver on a declaration (申请表). */
export interface Decision {
  /** "1": approved; "0": refused. */
  ISTG: '0' | '1'
  /** "1": the point has to be checked on site first, by the person in `HCR`. */
  ISHC: '0' | '1'
  HCR: string
  HCRREALNAME: string
  OPTION: string
}

/** Calls that list declarations for approval and save the decisions on them. */
export class auditInfoApi extends auditInfoCalls {
  static GetPageListJsonNew = hazardPageCallWithUrlFilter('/api/TBL_AUDITINFOApi/GetPageListJson', ({ sidx }) => sidx)
  /**
   * Saves a decision. `GUID`: key of the item under approval. `type`: the `SJLY` of the item, a code for the type of
   * record from which the item was made.
   */
  static AuditComit = hazardPostCall<[decision: Decision, item: { GUID: string; type: string }]>(
    '/api/TBL_AUDITINFOApi/AuditComit',
    (_, { GUID, type }) => ({ keyValue: GUID, type }),
    ({ HCR, HCRREALNAME, ISHC, ISTG, OPTION }) => ({ HCDATE: '', HCR, HCRREALNAME, ISHC, ISTG, OPTION }),
  )
}
