import type { FieldRules } from '@/record/choices'
import { fieldRulesOf } from '@/record/form/fieldRules'
import type { HazardKind } from '../kinds'
import { loadSurveyFormTable } from '../survey/loadSurveyFormTable'
import { PLACE_FIELD_GROUPS } from '../survey/placeFields'

/** Names and displayed values of the survey fields, as the survey form shows them, and their groups for a merge. */
export const loadSurveyFieldRules = async (kind: HazardKind): Promise<FieldRules> =>
  fieldRulesOf({ ...(await loadSurveyFormTable(kind)), fieldGroups: PLACE_FIELD_GROUPS })
