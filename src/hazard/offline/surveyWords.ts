import { textOf } from '@/common/script/db/db'
import { namesOf } from '@/record/codes'
import { allRows, fieldsOf, optionsOf, withFolded, type FormRow } from '@/record/form/table'
import type { HazardKind } from '../kinds'
import type { SurveyTable } from '../survey/table'
import type { Words } from './uploadTable'

/** One place, told in several fields. */
const PLACES = [
  ['LONGITUDE', 'LATITUDE', 'YSJD', 'YSWD'],
  ['X', 'Y', 'FD', 'ZBX'],
  [
    ...['PROVINCE', 'PROVINCENAME', 'CITY', 'CITYNAME'],
    ...['COUNTY', 'COUNTYCODE', 'COUNTYNAME', 'DISTRICTCODE', 'TOWN', 'TOWNNAME'],
  ],
]

const forms = import.meta.glob<Record<string, SurveyTable>>(['../forms/*.ts', '!../forms/*.test.ts'])

/** The fields of a survey record as its form names and shows them. */
export async function surveyWords(kind: HazardKind): Promise<Words> {
  const loaded = await Promise.all(Object.values(forms).map((load) => load()))
  const tables = loaded.flatMap((module) => Object.values(module)).filter((table) => table.kind && table.sections)
  // Most names are the same in all forms, should its own lack one.
  tables.sort((a, b) => Number(b.kind === kind) - Number(a.kind === kind))
  const rows = tables.flatMap(allRows)
  const repeated = rows.flatMap((row) =>
    row.kind === 'group' ? Array.from({ length: row.slots ?? row.max }, (_, at) => ({ row, n: at + 1 })) : [],
  )
  const single: FormRow[] = [
    ...rows.filter((row) => row.kind !== 'group' && row.kind !== 'fold'),
    ...repeated.flatMap(({ row, n }) => withFolded(row.rows(n))),
  ]
  const rowOf = (field: string) => single.find((row) => fieldsOf(row).includes(field))

  return {
    always: PLACES,
    ifNew: repeated.map(({ row, n }) => row.rows(n).flatMap(fieldsOf)),
    name: (field) => rowOf(field)?.label,
    show(field, value) {
      const row = rowOf(field)
      return row && 'from' in row ? namesOf(optionsOf(row.from), value, { unknown: 'itself' }) : textOf(value ?? '')
    },
  }
}
