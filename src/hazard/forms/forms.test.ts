import { describe, expect, test } from 'vitest'
import { hazardDictionaries } from '../../../backend/seed/dictionaries'
import { allRows, fieldsOf, withFoldedRows, type FormRow } from '@/record/form/table'
import { type SurveyFormTable } from '../survey/table'

const tables = import.meta.glob<Record<string, SurveyFormTable>>(['./*.ts', '!./*.test.ts'], { eager: true })
const forms = Object.values(tables).flatMap((exported) => Object.values(exported))
describe.each(forms.map((form) => [form.kind.name, form] as const))('%s', (_, form) => {
  const rows = allRows(form)
  const all: FormRow[] = rows.flatMap((row) => (row.kind === 'group' ? withFoldedRows(row.rows(1)) : [row]))

  test('every dictionary that the survey form uses exists in the stand-in back-end', () => {
    const named = all.flatMap((row) => ('from' in row && 'dict' in row.from ? [row.from.dict] : []))
    expect(named.filter((name) => !hazardDictionaries[name])).toEqual([])
  })

  test('every field that a survey form validates or fills from another form has a row in the survey form', () => {
    const fields = rows.flatMap(fieldsOf)
    expect(form.checks.filter(({ field }) => field && !fields.includes(field))).toEqual([])
    const filledFields = Object.values(form.messageFields ?? {})
    expect(filledFields.filter((field) => !fields.includes(field))).toEqual([])
  })
})
