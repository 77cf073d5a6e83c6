import { describe, expect, test } from 'vitest'
import { dictionaries } from '../../../backend/seed/dictionaries'
import { definitionOf } from '@/common/script/db/tableDefinitions'
import { allRows, fieldsOf, withFolded, type FormRow } from '@/record/form/table'
import { type SurveyTable } from '../survey/table'

const tables = import.meta.glob<Record<string, SurveyTable>>(['./*.ts', '!./*.test.ts'], { eager: true })
const forms = Object.values(tables).flatMap((exported) => Object.values(exported))
describe.each(forms.map((form) => [form.kind.name, form] as const))('%s', (_, form) => {
  const rows = allRows(form)
  const all: FormRow[] = rows.flatMap((row) => (row.kind === 'group' ? withFolded(row.rows(1)) : [row]))

  test('every dictionary of the form exists on the server', () => {
    const named = all.flatMap((row) => ('from' in row && 'dict' in row.from ? [row.from.dict] : []))
    expect(named.filter((name) => !dictionaries[name])).toEqual([])
  })

  test('every field that is checked, or filled by a message, is in the form', () => {
    const fields = rows.flatMap(fieldsOf)
    expect(form.checks.filter(({ field }) => field && !fields.includes(field))).toEqual([])
    const heard = Object.values(form.messageFields ?? {})
    expect(heard.filter((field) => !fields.includes(field))).toEqual([])
  })

  test('every field has a column on the phone or is listed in `beside`', () => {
    const columns = definitionOf(form.kind.localTable)!.DTO
    const strange = rows
      .flatMap(fieldsOf)
      .filter((field) => !(field in columns) && !form.withoutColumn?.includes(field))
    expect(strange).toEqual([])
  })
})
