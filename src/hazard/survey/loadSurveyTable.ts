/* Loads the survey form of a hazard kind on demand. */
import type { HazardKind } from '../kinds'
import type { SurveyTable } from './table'

const files = import.meta.glob<Record<string, SurveyTable>>(['../forms/*.ts', '!../forms/*.test.ts'])

export async function loadSurveyFormTable({ tableCode }: HazardKind): Promise<SurveyTable> {
  const file = await files[`../forms/${tableCode.toLowerCase()}.ts`]!()
  return Object.values(file)[0]!
}
