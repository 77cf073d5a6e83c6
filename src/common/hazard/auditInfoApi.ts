import { auditInfoCalls } from '@/common/uncalled/hazardCalls'
import { hazardPost, hazardSearch } from './hazardCall'

/** What somebody has decided about a declaration. */
export interface Decision {
  /** "1" it passes */
  ISTG: '0' | '1'
  /** "1": somebody has to look at the point first, and who. */
  ISHC: '0' | '1'
  HCR: string
  HCRREALNAME: string
  OPTION: string
}

/** Declarations that wait for an approval or have had one. */
export class auditInfoApi extends auditInfoCalls {
  static GetPageListJsonNew = hazardSearch('/api/TBL_AUDITINFOApi/GetPageListJson', ({ sidx }) => sidx)
  /** `type`: the data source of the declaration. */
  static AuditComit = hazardPost<[decision: Decision, of: { GUID: string; type: string }]>(
    '/api/TBL_AUDITINFOApi/AuditComit',
    (_, { GUID, type }) => ({ keyValue: GUID, type }),
    ({ HCR, HCRREALNAME, ISHC, ISTG, OPTION }) => ({ HCDATE: '', HCR, HCRREALNAME, ISHC, ISTG, OPTION }),
  )
}
