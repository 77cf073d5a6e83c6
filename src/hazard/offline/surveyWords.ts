import { textOf } from '@/common/script/db/db'
import { namesOf } from '@/record/codes'
import { allRows, fieldsOf, optionsOf, repeatedIn, withFolded, type FormRow } from '@/record/form/table'
import type { HazardKind } from '../kinds'
import { surveyTableOf } from '../survey/ofKind'
import { PLACES } from '../survey/place'
import type { Words } from './uploadTable'

/** The fields of a survey record as its form names and shows them. */
export async function surveyWords(kind: HazardKind): Promise<Words> {
  const rows = allRows(await surveyTableOf(kind))
  const repeated = repeatedIn(rows)
  // A repeated row is called by its block as well: "长度" alone may be that of any.
  const single: { row: FormRow; block?: string }[] = [
    ...rows.filter((row) => row.kind !== 'group' && row.kind !== 'fold').map((row) => ({ row })),
    ...repeated.flatMap(({ row, n }) =>
      withFolded(row.rows(n)).map((one) => ({ row: one, block: `${row.label}${n} ` })),
    ),
  ]
  const find = (field: string) => single.find(({ row }) => fieldsOf(row).includes(field))

  return {
    always: PLACES,
    ifNew: repeated.map(({ row, n }) => row.rows(n).flatMap(fieldsOf)),
    name(field) {
      const found = find(field)
      return found && `${found.block ?? ''}${found.row.label}`
    },
    show(field, value) {
      const row = find(field)?.row
      return row && 'from' in row ? namesOf(optionsOf(row.from), value, { unknown: 'itself' }) : textOf(value ?? '')
    },
  }
}
