/*
 * The words in which a read-only record is told. They are plain data, so that tests can read a table as well as the
 * screen does. A row is one line; when a view does not fit, add a word here.
 * A field may lie deeper: 'plan.GUID' is the GUID of the record's plan.
 */
import type { Row } from '@/platform/types'
import type { Reading, Source } from '../codes'

/** Names of codes, or a field as it is. */
export interface FieldValue extends Reading {
  field: string
  from?: Source
  /** Of a date and time only the day. */
  day?: true
  /** Shown while this one is empty. */
  or?: Value
}
/**
 * '{HOUSES}户{PEOPLE}人': fields in braces, between words that stay when they are empty. What stands in brackets is
 * left out unless a field in it holds something: '{PLACE}[{VILLAGE}村][{TEAM}组]'.
 */
export interface TextValue {
  text: string
  or?: Value
}
export type Value = FieldValue | TextValue

/** A row or group is shown while its fields pass. */
export interface Condition {
  fields: string[]
  is: (...values: unknown[]) => boolean
}
export interface Settings {
  when?: Condition
}

export type ViewRow = Settings & Value & { kind: 'row'; label: string }
export interface ViewHeading extends Settings {
  kind: 'heading'
  label: string
}
/** Rows that come and go together. */
export interface ViewGroup extends Settings {
  kind: 'group'
  rows: ViewItem[]
}
/** Short values under their labels, so many beside each other. */
export interface ViewGrid extends Settings {
  kind: 'grid'
  columns: number
  rows: ViewRow[]
}
/** The records in a field that holds a list: a table with a column a row, or all rows for each record. */
export interface ViewList extends Settings {
  kind: 'list'
  field: string
  rows: ViewRow[]
  as: 'table' | 'blocks'
  /** Above each block, followed by its number. */
  label?: string
  /** A tap on a record of the table tells the page around the view. */
  opens?: true
}
/** Something of the page's own, in the slot of this name. */
export interface ViewSlot extends Settings {
  kind: 'slot'
  name: string
}
export type ViewItem = ViewRow | ViewHeading | ViewGroup | ViewGrid | ViewList | ViewSlot

export interface ViewSection {
  title: string
  /** Name of its tab, when it differs. */
  tab?: string
  /** 'media': the files of the record. */
  rows: ViewItem[] | 'media'
  /** Field that names the files; otherwise the key that came with the record does. */
  key?: string
  /** The files are asked for only while their tab is the current one. */
  late?: true
}
export interface ViewTable {
  /** The names of the sections as tabs that follow the finger: on top, or in a column beside them. */
  tabs?: 'top' | 'side'
  /** Told when there is no such record. */
  none?: string
  sections: ViewSection[]
}

// ---- how rows are written
type More = Settings & Pick<FieldValue, 'or'>

export const plain = (label: string, field: string, more: More = {}): ViewRow => ({
  kind: 'row',
  label,
  field,
  ...more,
})
/** A code or several, by their names. */
export const named = (label: string, field: string, from: Source, more: More & Reading = {}): ViewRow => ({
  kind: 'row',
  label,
  field,
  from,
  ...more,
})
export const day = (label: string, field: string, more: More = {}): ViewRow => ({
  kind: 'row',
  label,
  field,
  day: true,
  ...more,
})
/** Joined fields, or a text that is always the same; see `TextValue`. */
export const text = (label: string, text: string, more: More = {}): ViewRow => ({ kind: 'row', label, text, ...more })
/** Direction and angle. */
export const attitude = (label: string, direction: string, angle: string, more: More = {}): ViewRow =>
  text(label, `{${direction}}∠{${angle}}`, more)
export const heading = (label: string, more: Settings = {}): ViewHeading => ({ kind: 'heading', label, ...more })
export const group = (more: Settings, rows: ViewItem[]): ViewGroup => ({ kind: 'group', rows, ...more })
export const grid = (columns: number, rows: ViewRow[]): ViewGrid => ({ kind: 'grid', columns, rows })
export const list = (field: string, rows: ViewRow[], more: Settings & { opens?: true } = {}): ViewList => ({
  kind: 'list',
  as: 'table',
  field,
  rows,
  ...more,
})
export const blocks = (label: string, field: string, rows: ViewRow[], more: Settings = {}): ViewList => ({
  kind: 'list',
  as: 'blocks',
  label,
  field,
  rows,
  ...more,
})
export const slot = (name: string): ViewSlot => ({ kind: 'slot', name })
/** The rows of each number, one after the other. */
export const each = (count: number, rows: (n: number) => ViewItem[]): ViewItem[] =>
  Array.from({ length: count }, (_, at) => rows(at + 1)).flat()

export const when = (field: string, is: Condition['is']): Settings => ({ when: { fields: [field], is } })
/** A server that never had the field says null; an emptied one is '' or 0. */
export const ifSet = (field: string): Settings => when(field, (value) => value !== '' && value !== 0)
export const ifIs = (field: string, ...codes: string[]): Settings =>
  when(field, (value) => codes.includes(String(value ?? '')))

const holds = (value: unknown) => String(value ?? '') !== ''
/** One of the fields holds something; none does. */
export const ifAny = (...fields: string[]): Settings => ({ when: { fields, is: (...values) => values.some(holds) } })
export const ifNone = (...fields: string[]): Settings => ({ when: { fields, is: (...values) => !values.some(holds) } })

// ---- how tables are read
/** Of the record, whatever its depth. */
export const valueAt = (record: Row, field: string): unknown =>
  field.split('.').reduce<unknown>((at, name) => (at as Row | undefined | null)?.[name], record)

export const fieldsOfText = (text: string): string[] => [...text.matchAll(/\{([^}]+)\}/g)].map(([, field]) => field!)
const fieldsOfValue = (value: Value): string[] => [
  ...('field' in value ? [value.field] : fieldsOfText(value.text)),
  ...(value.or ? fieldsOfValue(value.or) : []),
]
/** All fields that an item reads. Those of a list's records stand behind its own: 'readings.WIDTH'. */
export function fieldsOf(item: ViewItem): string[] {
  const own = item.when?.fields ?? []
  if (item.kind === 'row') return [...own, ...fieldsOfValue(item)]
  if (item.kind === 'list') return [...own, ...item.rows.flatMap(fieldsOf).map((field) => `${item.field}.${field}`)]
  return 'rows' in item ? [...own, ...item.rows.flatMap(fieldsOf)] : own
}
export const itemsOf = ({ rows }: ViewSection): ViewItem[] => (rows === 'media' ? [] : rows)
