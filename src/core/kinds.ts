/* The seven kinds of geological hazard. This file holds their names, codes, tables and icons. Their forms are in
   src/hazard/forms/, and their read-only views in src/hazard/views/. The server's names for two kinds mislead:
   `avalanche` is a rockfall (崩塌), and `collapse` a ground collapse (地面塌陷). */
export type KindFolder =
  | 'landSlipForm'
  | 'avalancheForm'
  | 'debrisflowForm'
  | 'collapseFrom'
  | 'landSettlementForm'
  | 'landCrackForm'
  | 'slopeForm'
/**
 * The page routes of all seven kinds within one folder of `pages/application/`. `Query`: the query that these pages
 * take.
 */
export type KindPages<Side extends string, Query = unknown> = {
  [F in KindFolder as `pages/application/${Side}/common/${F}/${F}`]: Query
}

export interface KindFacts {
  /** Name of the kind, stored and sent as `DISASTERTYPE`. It is also the title of the kind's pages. */
  name: string
  /** Characters 7 and 8 of a hazard point's `UNIFIEDCODE`. */
  typeCode: string
  /** The part of the server's table names that stands for the kind. */
  tableCode: string
  /** The folder of the kind's pages. */
  directory: KindFolder
  /** The local table for the survey records of this kind. */
  localTable: string
  /** Icons for lists (`icon`) and maps (`mapIcon`). */
  icon: string
  mapIcon: string
}

const kind = (facts: string): KindFacts => {
  const [name, typeCode, tableCode, directory, localTable, icon, mapIcon] = facts.split(' ')
  const folder = directory as KindFolder
  return { name, typeCode, tableCode, directory: folder, localTable, icon: `/static/img/${icon}.png`, mapIcon }
}

/** All kinds, in the order in which the user chooses from them. */
export const kindFacts: readonly KindFacts[] = [
  kind('滑坡 01 LANDSLIP landSlipForm tbl_landslip_history zq_hp landslide'),
  kind('崩塌 02 AVALANCHE avalancheForm tbl_avalanche_history zq_bt collapse'),
  kind('泥石流 03 DEBRISFLOW debrisflowForm tbl_debrisFlow_history zq_nsl mud-flow'),
  kind('地面塌陷 04 COLLAPSE collapseFrom tbl_collapse_history zq_dmtx ground-collapse'),
  kind('地面沉降 05 LANDSETTLEMENT landSettlementForm tbl_landSettlement_history zq_dmcx surface-subsidence'),
  kind('地裂缝 06 LANDCRACK landCrackForm tbl_landcrack_history zq_dlf ground-fissure'),
  kind('斜坡 07 SLOPE slopeForm tbl_slope_history zq_xp slope'),
]

/**
 * Maps an old type code to the present type code. Slopes once had the type code 00, and hazard points with this type
 * code still exist.
 */
const OLD_CODES: Record<string, string> = { '00': '07' }
/** Returns the kind of the hazard point with this code; `undefined` if the code contains no known type code. */
export function kindByPointCode(UNIFIEDCODE: unknown): KindFacts | undefined {
  const typeCode = String(UNIFIEDCODE ?? '').slice(6, 8)
  return kindFacts.find((k) => k.typeCode === (OLD_CODES[typeCode] ?? typeCode))
}
export const kindByTable = (localTable: string): KindFacts | undefined =>
  kindFacts.find((k) => k.localTable.toLowerCase() === localTable.toLowerCase())
