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
import { addressAsRoute } from '@/platform/pages'

/** A hazard kind, with the calls and routes for its surveys. */
export interface HazardKind extends KindFacts {
  /** Calls for the current survey record of a point. */
  api: SurveyApi
  /** Start of the file names of its views in `src/hazard/views/`, such as `LandSlipForm`. */
  component: string
  /** Route of the survey form. */
  formRoute: keyof KindPages<'dataCollection'>
  /** Route of the read-only survey. */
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

/** All hazard kinds, in the order in which users choose from them. */
export const hazardKinds: readonly HazardKind[] = kindFacts.map((facts) => {
  const { directory, tableCode } = facts
  return {
    ...facts,
    api: apis[tableCode]!,
    component: directory[0]!.toUpperCase() + directory.slice(1),
    formRoute: addressAsRoute(`pages/application/dataCollection/common/${directory}/${directory}`),
    viewRoute: addressAsRoute(`pages/application/AuditList/common/${directory}/${directory}`),
  }
})

/** Returns the kind with this name. Ignores blanks around the name, which old records contain. */
export const kindByName = (name: unknown): HazardKind | undefined => {
  const trimmedName = String(name ?? '').trim()
  return hazardKinds.find((k) => k.name === trimmedName)
}
/** Like `kindByName`, but returns the kind 斜坡 (slope) for an unknown name. */
export const kindByNameOrSlope = (name: unknown): HazardKind => kindByName(name) ?? hazardKinds.at(-1)!

/** Returns the icon that lists show for a kind. An unknown kind gets the icon of the first kind. */
export const flagSrc = (name: unknown): string => (kindByName(name) ?? hazardKinds[0]!).icon
