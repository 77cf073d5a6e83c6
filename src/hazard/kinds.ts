import {
  avalancheApi,
  collapseApi,
  debrisflowApi,
  hazardFormApi,
  landCrackApi,
  landSettlementApi,
  slopeApi,
  type SurveyApi,
} from '@/common/script/hazardFormApi'

/** All that the app knows of a hazard kind; nothing else may depend on which kind it is. */
export interface HazardKind {
  /** As stored and sent: `DISASTERTYPE`. Title of its pages. */
  name: string
  /** Characters 7 and 8 of a unified code. */
  typeCode: string
  /** The word in the server's table names. */
  tableCode: string
  localTable: string
  /** Current survey record of a point. */
  api: SurveyApi
  /** Names its survey form for the pages that the form opens. */
  component: string
  /** Survey form; read-only record. */
  formRoute: string
  viewRoute: string
  icon: string
}

const kind = (
  [name, typeCode, tableCode, directory, icon]: [string, string, string, string, string],
  localTable: string,
  api: SurveyApi,
): HazardKind => ({
  name,
  typeCode,
  tableCode,
  localTable,
  api,
  component: directory[0].toUpperCase() + directory.slice(1),
  formRoute: `/pages/application/dataCollection/common/${directory}/${directory}`,
  viewRoute: `/pages/application/AuditList/common/${directory}/${directory}`,
  icon: `/static/img/${icon}.png`,
})

/** In the order in which they are offered. */
export const hazardKinds: readonly HazardKind[] = [
  kind(['滑坡', '01', 'LANDSLIP', 'landSlipForm', 'zq_hp'], 'tbl_landslip_history', hazardFormApi),
  kind(['崩塌', '02', 'AVALANCHE', 'avalancheForm', 'zq_bt'], 'tbl_avalanche_history', avalancheApi),
  kind(['泥石流', '03', 'DEBRISFLOW', 'debrisflowForm', 'zq_nsl'], 'tbl_debrisFlow_history', debrisflowApi),
  kind(['地面塌陷', '04', 'COLLAPSE', 'collapseFrom', 'zq_dmtx'], 'tbl_collapse_history', collapseApi),
  kind(
    ['地面沉降', '05', 'LANDSETTLEMENT', 'landSettlementForm', 'zq_dmcx'],
    'tbl_landSettlement_history',
    landSettlementApi,
  ),
  kind(['地裂缝', '06', 'LANDCRACK', 'landCrackForm', 'zq_dlf'], 'tbl_landcrack_history', landCrackApi),
  kind(['斜坡', '07', 'SLOPE', 'slopeForm', 'zq_xp'], 'tbl_slope_history', slopeApi),
]

export const kindOf = (name: unknown): HazardKind | undefined => hazardKinds.find((k) => k.name === name)
/** The kind whose pages show a record: an unknown one is shown as a slope. */
export const kindOrSlope = (name: unknown): HazardKind => kindOf(name) ?? hazardKinds.at(-1)!

/** Icon of a kind in lists. */
export const flagSrc = (name: unknown): string => (kindOf(name) ?? hazardKinds[0]).icon
