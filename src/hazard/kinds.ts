import {
  avalancheApi,
  collapseApi,
  debrisflowApi,
  hazardFormApi,
  landCrackApi,
  landSettlementApi,
  slopeApi,
  type SurveyApi,
} from '@/common/hazard/hazardFormApi'
import { kindFacts, type KindFacts, type KindPages } from '@/core/kinds'
import { routeOf } from '@/platform/pages'

/** A hazard kind with what the pages of the hazard side need of it. */
export interface HazardKind extends KindFacts {
  /** Current survey record of a point. */
  api: SurveyApi
  /** Names its survey form for the pages that the form opens. */
  component: string
  /** Survey form; read-only record. */
  formRoute: keyof KindPages<'dataCollection'>
  viewRoute: keyof KindPages<'AuditList'>
}

const apis: Record<string, SurveyApi> = {
  LANDSLIP: hazardFormApi,
  AVALANCHE: avalancheApi,
  DEBRISFLOW: debrisflowApi,
  COLLAPSE: collapseApi,
  LANDSETTLEMENT: landSettlementApi,
  LANDCRACK: landCrackApi,
  SLOPE: slopeApi,
}

/** In the order in which they are offered. */
export const hazardKinds: readonly HazardKind[] = kindFacts.map((facts) => {
  const { directory, tableCode } = facts
  return {
    ...facts,
    api: apis[tableCode]!,
    component: directory[0]!.toUpperCase() + directory.slice(1),
    formRoute: routeOf(`pages/application/dataCollection/common/${directory}/${directory}`),
    viewRoute: routeOf(`pages/application/AuditList/common/${directory}/${directory}`),
  }
})

export const kindOf = (name: unknown): HazardKind | undefined => hazardKinds.find((k) => k.name === name)
/** The kind whose pages show a record: an unknown one is shown as a slope. */
export const kindOrSlope = (name: unknown): HazardKind => kindOf(name) ?? hazardKinds.at(-1)!

/** Icon of a kind in lists. */
export const flagSrc = (name: unknown): string => (kindOf(name) ?? hazardKinds[0]!).icon
