import type { FieldLabels } from '@/record/choices'
import { fieldLabelsOf } from '@/record/form/fieldLabels'
import type { HazardKind } from '../kinds'
import { loadSurveyFormTable } from '../survey/loadSurveyFormTable'
import { PLACE_FIELD_GROUPS } from '../survey/placeFields'

/** Names and displayed values of the survey fields, as the survey form shows them. */
export const loadSurveyFieldLabels = async (kind: HazardKind): Promise<FieldLabels> =>
  fieldLabelsOf({ ...(await loadSurveyFormTable(kind)), fieldGroups: PLACE_FIELD_GROUPS })
