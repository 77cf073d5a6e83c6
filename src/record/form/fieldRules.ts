/* Names and values of a form's fields as the user reads them in the conflict dialog, and their groups for a merge. */
import { toColumnText } from '@/common/script/db/db'
import type { FieldRules } from '../choices'
import { namesOfCodes } from '../codes'
import {
  allRows,
  fieldsOf,
  knownOptions,
  repeatedBlocks,
  rowsOfSection,
  withFoldedRows,
  type FormRow,
  type FormTable,
  type Section,
} from './table'

/** Splits a section at its headings, because rows under different headings may have the same name. */
function partsOf({ title, rows }: Section) {
  const parts: { title: string; fields: string[] }[] = [{ title, fields: [] }]
  for (const row of rowsOfSection({ rows }))
    if (row.kind === 'heading') parts.push({ title: `${title} ${row.label}`, fields: [] })
    else parts.at(-1)!.fields.push(...fieldsOf(row))
  return parts
}

export function fieldRulesOf(table: FormTable): FieldRules {
  const rows = allRows(table)
  const repeated = repeatedBlocks(rows)
  // Add the name of the block to the label of a repeated row: "长度" (length) alone could belong to any block.
  const single: { row: FormRow; block?: string }[] = [
    ...rows.filter((row) => row.kind !== 'group' && row.kind !== 'fold').map((row) => ({ row })),
    ...repeated.flatMap(({ row, n }) =>
      withFoldedRows(row.rows(n)).map((one) => ({ row: one, block: `${row.label}${n} ` })),
    ),
  ]
  const find = (field: string) => single.find(({ row }) => fieldsOf(row).includes(field))

  return {
    always: table.fieldGroups,
    ifNew: repeated.map(({ row, n }) => row.rows(n).flatMap(fieldsOf)),
    sections: table.sections.flatMap(partsOf),
    name(field) {
      const found = find(field)
      return found && `${found.block ?? ''}${found.row.label}`
    },
    show(field, value) {
      const row = find(field)?.row
      return row && 'from' in row
        ? namesOfCodes(knownOptions(row.from), value, { unknown: 'itself' })
        : toColumnText(value ?? '')
    },
  }
}
