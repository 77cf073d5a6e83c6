/* The kinds of geological hazard: all in which they differ outside their forms. Nothing else may depend on a kind. */
export type KindFolder =
  | 'landSlipForm'
  | 'avalancheForm'
  | 'debrisflowForm'
  | 'collapseFrom'
  | 'landSettlementForm'
  | 'landCrackForm'
  | 'slopeForm'
/** The page of every kind on one side of the app, with the query it takes. */
export type KindPages<Side extends string, Query = unknown> = {
  [F in KindFolder as `pages/application/${Side}/common/${F}/${F}`]: Query
}

export interface KindFacts {
  /** As stored and sent: `DISASTERTYPE`. Title of its pages. */
  name: string
  /** Characters 7 and 8 of a unified code. */
  typeCode: string
  /** The word in the server's table names. */
  tableCode: string
  /** Folder of its pages. */
  directory: KindFolder
  /** Survey records on the phone. */
  localTable: string
  /** Pictures in lists and on maps. */
  icon: string
  mapIcon: string
}

const kind = (facts: string): KindFacts => {
  const [name, typeCode, tableCode, directory, localTable, icon, mapIcon] = facts.split(' ')
  const folder = directory as KindFolder
  return { name, typeCode, tableCode, directory: folder, localTable, icon: `/static/img/${icon}.png`, mapIcon }
}

/** In the order in which they are offered. */
export const kindFacts: readonly KindFacts[] = [
  kind('滑坡 01 LANDSLIP landSlipForm tbl_landslip_history zq_hp landslide'),
  kind('崩塌 02 AVALANCHE avalancheForm tbl_avalanche_history zq_bt collapse'),
  kind('泥石流 03 DEBRISFLOW debrisflowForm tbl_debrisFlow_history zq_nsl mud-flow'),
  kind('地面塌陷 04 COLLAPSE collapseFrom tbl_collapse_history zq_dmtx ground-collapse'),
  kind('地面沉降 05 LANDSETTLEMENT landSettlementForm tbl_landSettlement_history zq_dmcx surface-subsidence'),
  kind('地裂缝 06 LANDCRACK landCrackForm tbl_landcrack_history zq_dlf ground-fissure'),
  kind('斜坡 07 SLOPE slopeForm tbl_slope_history zq_xp slope'),
]

/** Slopes have had two codes; points with the older one are still about. */
const OLD_CODES: Record<string, string> = { '00': '07' }
/** The kind that a unified code names. */
export function kindByCode(UNIFIEDCODE: unknown): KindFacts | undefined {
  const typeCode = String(UNIFIEDCODE ?? '').slice(6, 8)
  return kindFacts.find((k) => k.typeCode === (OLD_CODES[typeCode] ?? typeCode))
}
export const kindByTable = (localTable: string): KindFacts | undefined =>
  kindFacts.find((k) => k.localTable.toLowerCase() === localTable.toLowerCase())
