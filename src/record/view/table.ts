/*
 * Types and functions for view tables, which describe how a read-only record is shown. A view table is plain data, so
 * that tests can read it, too. If a view needs something new, add it here. A field name may contain a path: 'plan.GUID'
 * is the GUID of the record's plan.
 */
import type { Row } from '@/platform/types'
import type { CodeFormat, CodeList } from '../codes'

/** The value of a field. With `from`, the field contains codes, and their names are shown. */
export interface FieldValue extends CodeFormat {
  field: string
  from?: CodeList
  /** Shows only the date, without the time. */
  day?: true
  /** Shown instead if this value is empty. */
  ifEmpty?: Value
}
/**
 * Text with fields in braces: '{HOUSES}户{PEOPLE}人'. The text stays if a field is empty. A part in brackets is left out
 * if all its fields are empty: '{PLACE}[{VILLAGE}村][{TEAM}组]'.
 */
export interface TextValue {
  text: string
  ifEmpty?: Value
}
export type Value = FieldValue | TextValue

/** Shows an item only if `is` returns `true` for the values of these fields. */
export interface Condition {
  fields: string[]
  is: (...values: unknown[]) => boolean
}
export interface Settings {
  when?: Condition
}

export type ViewRow = Settings &
  Value & {
    kind: 'row'
    label: string
    /** Whether the value is a telephone number that the user can call. */
    isPhone?: true
  }
export interface ViewHeading extends Settings {
  kind: 'heading'
  label: string
}
/** Rows that share a condition. */
export interface ViewGroup extends Settings {
  kind: 'group'
  rows: ViewItem[]
}
/** Short values below their labels, in columns. */
export interface ViewGrid extends Settings {
  kind: 'grid'
  columns: number
  rows: ViewRow[]
}
/**
 * The records in a field that contains a list. 'table': one column for each of `rows`, and one line for each record.
 * 'blocks': one block with all `rows` for each record.
 */
export interface ViewList extends Settings {
  kind: 'list'
  field: string
  rows: ViewRow[]
  as: 'table' | 'blocks'
  /** Title of each block. The number of the block is added. */
  label?: string
  /** Makes the first cell of each record a button. A tap on this button emits `pick` with the record. */
  isClickable?: true
}
/** Content that the page provides, in the slot with this name. */
export interface ViewSlot extends Settings {
  kind: 'slot'
  name: string
}
export type ViewItem = ViewRow | ViewHeading | ViewGroup | ViewGrid | ViewList | ViewSlot

export interface ViewSection {
  title: string
  /** Label of the tab, if it differs from the title. */
  tab?: string
  /** 'media': the files of the record. */
  rows: ViewItem[] | 'media'
  /** The field with the key of the files. Default: the record key. */
  key?: string
  /** Loads the files only while their tab is selected. */
  loadsWhenSelected?: true
}
export interface ViewTable {
  /**
   * Shows the section titles as tabs, above the sections or in a column beside them. The selected tab follows the
   * scroll position.
   */
  tabs?: 'top' | 'side'
  /** Shown if the record does not exist. */
  notFoundText?: string
  sections: ViewSection[]
}

// ---- functions that build the items of a view, and their conditions
type More = Settings & Pick<FieldValue, 'ifEmpty'>

/** Returns a row that shows the value of a field as it is stored. */
export const plain = (label: string, field: string, more: More = {}): ViewRow => ({
  kind: 'row',
  label,
  field,
  ...more,
})
/** Returns a row with a telephone number that the user can call. */
export const phone = (label: string, field: string): ViewRow => ({ ...plain(label, field), isPhone: true })
/** Returns a row that shows the names of one or more codes. */
export const named = (label: string, field: string, from: CodeList, more: More & CodeFormat = {}): ViewRow => ({
  kind: 'row',
  label,
  field,
  from,
  ...more,
})
export const dateRow = (label: string, field: string, more: More = {}): ViewRow => ({
  kind: 'row',
  label,
  field,
  day: true,
  ...more,
})
/** Returns a row with several fields in one text, or with fixed text: see `TextValue`. */
export const text = (label: string, text: string, more: More = {}): ViewRow => ({ kind: 'row', label, text, ...more })
/** Returns a row for the orientation of a rock layer (产状): the direction and the angle of its slope. */
export const attitude = (label: string, direction: string, angle: string, more: More = {}): ViewRow =>
  text(label, `{${direction}}∠{${angle}}`, more)
export const heading = (label: string, more: Settings = {}): ViewHeading => ({ kind: 'heading', label, ...more })
export const group = (more: Settings, rows: ViewItem[]): ViewGroup => ({ kind: 'group', rows, ...more })
export const grid = (columns: number, rows: ViewRow[]): ViewGrid => ({ kind: 'grid', columns, rows })
export const recordTable = (
  field: string,
  rows: ViewRow[],
  more: Settings & { isClickable?: true } = {},
): ViewList => ({
  kind: 'list',
  as: 'table',
  field,
  rows,
  ...more,
})
export const recordBlocks = (label: string, field: string, rows: ViewRow[], more: Settings = {}): ViewList => ({
  kind: 'list',
  as: 'blocks',
  label,
  field,
  rows,
  ...more,
})
export const slot = (name: string): ViewSlot => ({ kind: 'slot', name })
/** Returns the rows for each number from 1 to `count`. */
export const numberedRows = (count: number, rows: (n: number) => ViewItem[]): ViewItem[] =>
  Array.from({ length: count }, (_, at) => rows(at + 1)).flat()

export const when = (field: string, is: Condition['is']): Settings => ({ when: { fields: [field], is } })
/**
 * Shows the row unless the field is '' or 0, which mean that the user has emptied it. `null` does not hide the row: it
 * only means that the server has no value for the field.
 */
export const unlessEmptied = (field: string): Settings => when(field, (value) => value !== '' && value !== 0)
export const ifCodeIs = (field: string, ...codes: string[]): Settings =>
  when(field, (value) => codes.includes(String(value ?? '')))

const isFilled = (value: unknown) => String(value ?? '') !== ''
/**
 * `ifAnyFilled`: shows the row if at least one of the fields has a value. `ifAllEmpty`: shows the row if all fields are
 * empty.
 */
export const ifAnyFilled = (...fields: string[]): Settings => ({
  when: { fields, is: (...values) => values.some(isFilled) },
})
export const ifAllEmpty = (...fields: string[]): Settings => ({
  when: { fields, is: (...values) => !values.some(isFilled) },
})

// ---- functions that read a table
/** Returns the value of a field. `field` may be a path, such as 'plan.GUID'. */
export const valueAt = (record: Row, field: string): unknown =>
  field.split('.').reduce<unknown>((at, name) => (at as Row | undefined | null)?.[name], record)

export const fieldsOfTemplate = (text: string): string[] =>
  [...text.matchAll(/\{([^}]+)\}/g)].map(([, field]) => field!)
const fieldsOfValue = (value: Value): string[] => [
  ...('field' in value ? [value.field] : fieldsOfTemplate(value.text)),
  ...(value.ifEmpty ? fieldsOfValue(value.ifEmpty) : []),
]
/** Returns all fields that an item reads. Fields in a list get the name of the list as a prefix: 'readings.WIDTH'. */
export function fieldsOfItem(item: ViewItem): string[] {
  const own = item.when?.fields ?? []
  if (item.kind === 'row') return [...own, ...fieldsOfValue(item)]
  if (item.kind === 'list') return [...own, ...item.rows.flatMap(fieldsOfItem).map((field) => `${item.field}.${field}`)]
  return 'rows' in item ? [...own, ...item.rows.flatMap(fieldsOfItem)] : own
}
export const itemsOfSection = ({ rows }: ViewSection): ViewItem[] => (rows === 'media' ? [] : rows)
