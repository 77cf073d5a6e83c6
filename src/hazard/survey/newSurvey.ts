/* The empty record of a new survey. */
import { definitionOf } from '@/common/script/db/tableDefinitions'
import type { Survey } from '@/core/records'
import type { OpenedForm } from '@/record/form/store'
import { allRows, fieldsOf } from '@/record/form/table'
import type { SurveySourceAndTarget } from './surveyRecords'
import type { SurveyFormTable } from './table'

/** Returns a record with an empty value for the columns of the local table and the fields of the form. */
function emptyRecord(table: SurveyFormTable): Survey {
  const columns = [...Object.keys(definitionOf(table.kind.localTable)?.DTO ?? {}), ...allRows(table).flatMap(fieldsOf)]
  const empty = Object.fromEntries(columns.map((column) => [column, '']))
  for (const excluded of ['ISUPLOAD', 'DATASTATUS', 'ZHDADDREASON']) delete empty[excluded]
  return empty
}

export function createNewSurvey(
  table: SurveyFormTable,
  { target, preset }: SurveySourceAndTarget,
  GUID: string,
): OpenedForm {
  const { UNIFIEDCODE = '' } = target
  return {
    record: { ...emptyRecord(table), ...table.initialValues, ...preset, UNIFIEDCODE, GUID },
    isNew: true,
  }
}
