import { hazardGet } from './hazardCall'

const risk = (table: string) =>
  hazardGet<[keyValue: string]>(`/api/TBL_FXDC_${table}Api/GetFormJson`, (keyValue) => ({ keyValue }))

/** Risk surveys: one record of a point of each kind but the slope. */
export class fxdcApi {
  static GetLandSlipFormRisk = risk('LANDSLIP')
  static GetAvalancheFormRisk = risk('AVALANCHE')
  static GetDEBRISFLOWRisk = risk('DEBRISFLOW')
  static GetCollapseFromRisk = risk('COLLAPSE')
  static GetLANDSETTLEMENTRisk = risk('LANDSETTLEMENT')
  static GetLandCrackFormRisk = risk('LANDCRACK')
}
