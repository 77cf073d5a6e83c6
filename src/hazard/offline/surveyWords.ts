import type { FieldLabels } from '@/record/choices'
import { fieldLabelsOf } from '@/record/form/words'
import type { HazardKind } from '../kinds'
import { loadSurveyTable } from '../survey/ofKind'
import { PLACE_GROUPS } from '../survey/place'

/** Names and displayed values of the survey fields, as the survey form shows them. */
export const surveyFieldNames = async (kind: HazardKind): Promise<FieldLabels> =>
  fieldLabelsOf({ ...(await loadSurveyTable(kind)), together: PLACE_GROUPS })
