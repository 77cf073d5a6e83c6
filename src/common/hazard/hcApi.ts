import { hazardPost } from './hazardCall'

/** What a check on site has found: "1" passed, "0" not, and the opinion. */
export interface CheckResult {
  ISTG: '0' | '1'
  OPTION: string
}

/** Checks on site. */
export class hcApi {
  /** `GUID`: of the check. */
  static checkComit = hazardPost<[result: CheckResult, of: { GUID: string }]>(
    '/api/TBL_HCAPI/AuditHcGL',
    (_, { GUID }) => ({ keyValue: GUID }),
    ({ ISTG, OPTION }) => ({ ISTG, OPTION }),
  )
}
