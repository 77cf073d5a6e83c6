import type { FieldWords } from '@/record/choices'
import { wordsOf } from '@/record/form/words'
import type { HazardKind } from '../kinds'
import { surveyTableOf } from '../survey/ofKind'
import { PLACES } from '../survey/place'

/** Names and displayed values of the survey fields, as the survey form shows them. */
export const surveyWords = async (kind: HazardKind): Promise<FieldWords> =>
  wordsOf({ ...(await surveyTableOf(kind)), together: PLACES })
