import { hazardPostCall } from './hazardCall'

/** The result of a check on site. `ISTG`: "1" passed, "0" failed; `OPTION`: the opinion. */
export interface CheckResult {
  ISTG: '0' | '1'
  OPTION: string
}

/** Calls for checks (核查), which are inspections of a point on site. */
export class hcApi {
  /** Saves the result of a check. `GUID`: key of the check. */
  static checkComit = hazardPostCall<[result: CheckResult, check: { GUID: string }]>(
    '/api/TBL_HCAPI/AuditHcGL',
    (_, { GUID }) => ({ keyValue: GUID }),
    ({ ISTG, OPTION }) => ({ ISTG, OPTION }),
  )
}
