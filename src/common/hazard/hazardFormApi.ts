import type { SaveResult } from '@/common/types'
import type { Survey } from '@/core/records'
import type { Row } from '@/platform/types'
import { hazardGetCall, hazardPostCall } from './hazardCall'

/** Calls for the current survey record of a point. Each hazard kind has its own table. */
const surveyApi = (table: string) => ({
  /** `keyValue`: the code that the point had when its record was opened; '' for a new record. */
  saveDisaster: hazardPostCall<[record: Row, keyValue: string]>(
    `/api/TBL_${table}Api/SaveEntity`,
    (_, keyValue) => ({ keyValue }),
    (record) => record,
  ),
  GetST: hazardGetCall<[UNIFIEDCODE: string], Survey | null>(`/api/TBL_${table}Api/GetFormJson`, (keyValue) => ({
    keyValue,
  })),
})
export type SurveyApi = ReturnType<typeof surveyApi>

// The server's names mislead: `avalanche` is a rockfall (崩塌), and `collapse` a ground collapse (地面塌陷).
export const avalancheApi = surveyApi('AVALANCHE')
export const debrisflowApi = surveyApi('DEBRISFLOW')
export const collapseApi = surveyApi('COLLAPSE')
export const landSettlementApi = surveyApi('LANDSETTLEMENT')
export const landCrackApi = surveyApi('LANDCRACK')
export const slopeApi = surveyApi('SLOPE')
const landslipApi = surveyApi('LANDSLIP')

type Save = [key: string, record: Row, tableCode: string]

/**
 * Calls for the survey records of quick reports (速报), patrols and survey projects, for all hazard kinds. There are
 * two exceptions: `saveDisaster` and `GetST` are for the current survey record of a landslide, and
 * `GetEntityByUNIFIEDCODE` finds a point of any kind.
 */
export class hazardFormApi {
  static SaveQuickDataFormDC = hazardPostCall<Save>(
    (_key, _record, table) => `/api/TBL_${table}_HISTORYApi/SaveWithSH`,
    (keyValue) => ({ keyValue }),
    (_, record) => record,
  )
  static SaveDCXMDataFormDC = hazardPostCall<Save>(
    (_key, _record, table) => `/api/TBL_DCXM_${table}Api/SaveBySH`,
    (keyValue) => ({ keyValue }),
    (_, record) => record,
  )
  static saveDisaster = landslipApi.saveDisaster
  static GetST = landslipApi.GetST
  /** Returns a survey record that the server fills from a quick report or a patrol. The record is in `resultdata`. */
  static GetFormJson = hazardGetCall<[kindName: string, sjlyid: string], SaveResult>(
    '/api/TBL_QUICKREPORTApi/GetDetailInfoByDc',
    (type, sjlyid) => ({ type, sjlyid }),
  )
  static GetEntityByUNIFIEDCODE = hazardGetCall<[UNIFIEDCODE: string], SaveResult>(
    '/api/TBL_HAZARDBASICINFOApi/GetEntityByUNIFIEDCODE',
    (UNIFIEDCODE) => ({ UNIFIEDCODE }),
  )
  static GetDZJson = hazardGetCall<[tableCode: string, sjlyid: string], Survey | null>(
    (table) => `/api/TBL_DCXM_${table}Api/GetFormJson`,
    (_, keyValue) => ({ keyValue }),
  )
}
