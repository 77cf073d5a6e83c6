import { hazardGetCall } from './hazardCall'

const riskSurvey = (table: string) =>
  hazardGetCall<[keyValue: string]>(`/api/TBL_FXDC_${table}Api/GetFormJson`, (keyValue) => ({ keyValue }))

/** Risk surveys of hazard points. Each hazard kind has its own table, except slopes, which have no risk surveys. */
export class fxdcApi {
  static GetLandSlipFormRisk = riskSurvey('LANDSLIP')
  static GetAvalancheFormRisk = riskSurvey('AVALANCHE')
  static GetDEBRISFLOWRisk = riskSurvey('DEBRISFLOW')
  static GetCollapseFromRisk = riskSurvey('COLLAPSE')
  static GetLANDSETTLEMENTRisk = riskSurvey('LANDSETTLEMENT')
  static GetLandCrackFormRisk = riskSurvey('LANDCRACK')
}
