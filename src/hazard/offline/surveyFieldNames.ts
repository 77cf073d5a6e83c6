import type { FieldLabels } from '@/record/choices'
import { fieldLabelsOf } from '@/record/form/fieldLabels'
import type { HazardKind } from '../kinds'
import { loadSurveyTable } from '../survey/loadSurveyTable'
import { PLACE_GROUPS } from '../survey/placeFields'

/** Names and displayed values of the survey fields, as the survey form shows them. */
export const loadSurveyFieldNames = async (kind: HazardKind): Promise<FieldLabels> =>
  fieldLabelsOf({ ...(await loadSurveyTable(kind)), together: PLACE_GROUPS })
