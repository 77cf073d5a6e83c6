/* Loads the survey form of a hazard kind on demand. */
import type { HazardKind } from '../kinds'
import type { SurveyFormTable } from './table'

const files = import.meta.glob<Record<string, SurveyFormTable>>(['../forms/*.ts', '!../forms/*.test.ts'])

export async function loadSurveyFormTable({ tableCode }: HazardKind): Promise<SurveyFormTable> {
  const file = await files[`../forms/${tableCode.toLowerCase()}.ts`]!()
  return Object.values(file)[0]!
}
