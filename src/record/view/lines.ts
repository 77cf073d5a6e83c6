/* Converts a view table and a record into the lines to show. Lines whose condition fails are left out, and all values
   are text. */
import { removeTime } from '@/core/dates'
import type { Row } from '@/platform/types'
import { namesOfCodes } from '../codes'
import { fieldsOfTemplate, valueAt, type Value, type ViewItem, type ViewRow } from './table'

export interface LabelledValue {
  label: string
  value: string
}
/**
 * Groups and blocks have no kind of their own, because they are flattened into the lines around
 * them. In a table, `rows` and `records` have the same order, so the index of a row also finds its
 * record.
 */
export type Line =
  | ({ kind: 'row'; isPhone?: true } & LabelledValue)
  | { kind: 'heading'; label: string }
  | { kind: 'grid'; columns: number; cells: LabelledValue[] }
  | { kind: 'table'; field: string; heads: string[]; rows: string[][]; records: Row[]; isClickable?: true }
  | { kind: 'slot'; name: string }

const plainText = (value: unknown) => String(value ?? '')

/**
 * The fallback depends on the text, not on the stored value: a plain 0 becomes '0' and is shown.
 * Fallbacks can be chained, since each one may have its own `ifEmpty`. A template such as '{A}户'
 * is never empty, but '[{A}户]' is when A is empty.
 */
export function valueText(value: Value, record: Row): string {
  const shown = 'field' in value ? fieldText(value, valueAt(record, value.field)) : fillTemplate(value.text, record)
  return shown || !value.ifEmpty ? shown : valueText(value.ifEmpty, record)
}

function fieldText(value: Extract<Value, { field: string }>, stored: unknown): string {
  if (value.from) return namesOfCodes(value.from, stored, value)
  return value.day ? removeTime(plainText(stored)) : plainText(stored)
}

/**
 * The brackets must be resolved first, while the braces still name the fields. With PLACE 'P', no
 * VILLAGE and TEAM 3, '{PLACE}[{VILLAGE}村][{TEAM}组]' first loses its middle part and then becomes
 * 'P3组'. Brackets inside a field value are kept, because values are inserted last.
 */
function fillTemplate(text: string, record: Row): string {
  const at = (field: string) => plainText(valueAt(record, field))
  return text
    .replace(/\[([^\]]*)\]/g, (_, part: string) => (fieldsOfTemplate(part).some(at) ? part : ''))
    .replace(/\{([^}]+)\}/g, (_, field: string) => at(field))
}

const listAt = (record: Row, field: string): Row[] => {
  const found = valueAt(record, field)
  return Array.isArray(found) ? found : []
}

/**
 * Calls itself for groups with the same record, and for blocks with each record of the list.
 * Inside a block, field names and conditions therefore refer to the list record, not to the outer
 * one.
 */
export function createViewLines(items: ViewItem[], record: Row): Line[] {
  const shown = (rows: ViewRow[], of: Row): LabelledValue[] =>
    rows.filter((row) => passes(row, of)).map((row) => ({ label: row.label, value: valueText(row, of) }))
  return items
    .filter((item) => passes(item, record))
    .flatMap((item): Line[] => {
      switch (item.kind) {
        case 'row':
          return [{ kind: 'row', label: item.label, value: valueText(item, record), isPhone: item.isPhone }]
        case 'heading':
          return [{ kind: 'heading', label: item.label }]
        case 'slot':
          return [{ kind: 'slot', name: item.name }]
        case 'group':
          return createViewLines(item.rows, record)
        case 'grid':
          return [{ kind: 'grid', columns: item.columns, cells: shown(item.rows, record) }]
        case 'list': {
          const { field, rows, isClickable } = item
          const records = listAt(record, field)
          if (item.as === 'blocks')
            return records.flatMap((one, at): Line[] => [
              { kind: 'heading', label: `${item.label}${at + 1}` },
              ...createViewLines(rows, one),
            ])
          // Each record gets one cell for each head, and the conditions of the rows are not
          // applied here, so the columns stay aligned. Without records, the table still has its
          // heads, whereas blocks produce no lines.
          const heads = rows.map(({ label }) => label)
          return [
            {
              kind: 'table',
              field,
              heads,
              rows: records.map((one) => rows.map((row) => valueText(row, one))),
              records,
              isClickable,
            },
          ]
        }
      }
    })
}

/**
 * The values are passed in the order of `fields`. A path that breaks off gives `undefined`, so
 * conditions must accept it.
 */
const passes = ({ when }: ViewItem, record: Row) =>
  !when || when.is(...when.fields.map((field) => valueAt(record, field)))
