/*
 * The words in which a survey form is told: sections of rows, checks, and the few traits in which kinds differ.
 * A field is one line. When a form does not fit, add a word here; the form itself stays a table.
 */
import { dictionary } from '@/common/script/dictionary'
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'
import type { HazardKind } from '../kinds'

/** What a row may ask of the form that it stands in. */
export interface FormState {
  readonly online: boolean
  readonly record: Row
  /** The reason for the point is none of the listed ones. */
  readonly otherReason: boolean
}

export interface RowSettings {
  /** Only a mark; what must be filled in is told by the checks. */
  star?: boolean
  placeholder?: string
  /** The label stands above the control. */
  above?: boolean
  /** Shown, never written. */
  disabled?: boolean
  /** Written unless the form is only looked at; in a form that locks all its rows it says nothing. */
  browseLocks?: boolean
  when?: (form: FormState) => boolean
}
/** Options in their order: a list of the server's dictionary, or a fixed one. */
export type Source = { dict: string } | Option[]

type Of<K extends string, T = unknown> = RowSettings & { kind: K; label: string } & T
export type InputRow =
  | Of<'text' | 'wrapped' | 'integer' | 'decimal' | 'phone' | 'multiline' | 'shown', { field: string; unit?: string }>
  /** One code; codes joined by ","; one code out of a few in sight. */
  | Of<'pick' | 'many' | 'radio', { field: string; from: Source }>
  /** `stamp`: the time of the picking goes with the day. `typed`: may also be written by hand. */
  | Of<'date', { field: string; stamp?: 'now'; typed?: boolean }>
/** Two numbers in one row. */
export type PairRow = Of<
  'pair',
  { fields: [string, string]; input: 'integer' | 'decimal'; between?: string; units?: [string, string] }
>
/** Rows with a behaviour of their own. */
export type OwnRow = Of<'unifiedCode' | 'town' | 'position' | 'reason' | 'otherReason', { field: string }>
export interface Heading {
  kind: 'heading'
  label: string
}
/**
 * Rows that repeat. Row n binds the fields with that number itself, so what the server holds under a number that no
 * row shows stays where it is.
 */
export interface Group {
  kind: 'group'
  label: string
  /** So many can be made here. */
  max: number
  /** So many can come with a record. */
  slots?: number
  /** Title of a block, followed by its number. */
  block?: string
  rows: (n: number) => (InputRow | PairRow | Heading)[]
}
export type FormRow = InputRow | PairRow | OwnRow | Heading | Group
export interface Section {
  title: string
  /** 'media': the files of the record. */
  rows: FormRow[] | 'media'
}

export interface Check {
  field: string
  message: string
  onlineOnly?: boolean
}

export interface SurveyTable {
  kind: HazardKind
  sections: Section[]
  /** Tested in this order; the first that fails is told. */
  checks: Check[]
  /** Blanks count as filled in. */
  blanksCount?: boolean
  /** Opened as "browse" all rows are locked. */
  browse?: 'all'
  /** Messages of the form around this one, and the field that each fills. */
  hears?: { [message: string]: string }
  /** Embedded in a patrol it still saves to where the record came from. */
  keepsSource?: boolean
  /** Told to the app after a save on the server. */
  tells?: string
}

// ---- how rows are written
const input =
  (kind: 'text' | 'wrapped' | 'integer' | 'decimal' | 'shown') =>
  (label: string, field: string, more: RowSettings & { unit?: string } = {}): InputRow => ({
    kind,
    label,
    field,
    ...more,
  })
const choice =
  (kind: 'pick' | 'many' | 'radio') =>
  (label: string, field: string, from: Source, more: RowSettings = {}): InputRow => ({
    kind,
    label,
    field,
    from,
    ...more,
  })

export const text = input('text')
/** A text that is often longer than its line. */
export const long = input('wrapped')
export const integer = input('integer')
export const decimal = input('decimal')
export const shown = input('shown')
export const pick = choice('pick')
export const many = choice('many')
export const radio = choice('radio')
export const date = (
  label: string,
  field: string,
  more: RowSettings & { stamp?: 'now'; typed?: boolean } = {},
): InputRow => ({ kind: 'date', label, field, ...more })
export const heading = (label: string): Heading => ({ kind: 'heading', label })
/** Direction and angle. */
export const attitude = (label: string, direction: string, angle: string): PairRow => ({
  ...{ kind: 'pair', label, fields: [direction, angle], input: 'integer', between: '∠' },
})
export const counts = (label: string, fields: [string, string], units: [string, string], star?: true): PairRow => ({
  ...{ kind: 'pair', label, fields, units, input: 'integer', star },
})
export const group = (label: string, max: number, rows: Group['rows'], more: { slots?: number; block?: string } = {}) =>
  ({ kind: 'group', label, max, rows, ...more }) satisfies Group
export const star = { star: true } as const
export const dict = (dict: string) => ({ dict })

const own = (kind: OwnRow['kind'], label: string, field: string, more: RowSettings = {}): OwnRow => ({
  ...{ kind, label, field },
  ...more,
})
export const unifiedCode = own('unifiedCode', '统一编号', 'UNIFIEDCODE', { ...star, placeholder: '点击获取统一编号' })
export const town = own('town', '乡镇', 'TOWNNAME', { ...star, when: (form) => form.online })
export const longitude = own('position', '经度', 'LONGITUDE', star)
export const latitude = own('position', '纬度', 'LATITUDE', star)
export const reason = own('reason', '新增原因', 'ZHDADDREASON')
export const otherReason = own('otherReason', '其他新增原因', 'ZHDADDREASON', { when: (form) => form.otherReason })

// ---- how rows are read
export const optionsOf = (from: Source): Option[] => (Array.isArray(from) ? from : dictionary.options(from.dict))

export const fieldsOf = (row: FormRow): string[] => {
  if (row.kind === 'group')
    return Array.from({ length: row.slots ?? row.max }, (_, i) => row.rows(i + 1).flatMap(fieldsOf)).flat()
  return 'fields' in row ? row.fields : 'field' in row ? [row.field] : []
}

export const rowsOf = ({ rows }: Section): FormRow[] => (rows === 'media' ? [] : rows)

const filled = (value: unknown) => String(value ?? '') !== ''
/** Rows that a record fills: up to the last one that holds anything. */
export function rowsFilled(group: Group, record: Row): number {
  for (let n = group.slots ?? group.max; n > 0; n--)
    if (group.rows(n).some((row) => fieldsOf(row).some((field) => filled(record[field])))) return n
  return 0
}
