/*
 * The words in which a form is told: sections of rows, checks, and what a save says. A field is one line. When a form
 * does not fit, add a word here; the form itself stays a table.
 */
import type { Component } from 'vue'
import { dictionary } from '@/common/script/dictionary'
import type { RowProps } from '@/components/form/FormRow.vue'
import type { Keyboard, TextKind } from '@/components/form/TextRow.vue'
import { noDate } from '@/components/form/doubts'
import type { RegionChoice } from '@/components/region/pickerAddress.vue'
import type { Option } from '@/core/options'
import type { Route, Row } from '@/platform/types'
import type { Source as Listed } from '../codes'
import type { Unit } from '../merge'

/** What a row may ask of the form that it stands in. */
export interface FormState {
  readonly online: boolean
  /** How the form was opened: "browse", "edit" ... */
  readonly mode: string
  readonly record: Row
  /** What rows tell each other and nobody keeps. */
  readonly flags: Row
  /** A list that was asked for got no answer. */
  isLost(from: Source): boolean
}

export interface RowSettings {
  /** Only a mark; what must be filled in is told by the checks. */
  star?: boolean
  placeholder?: string
  /** The label stands above the control. */
  above?: boolean
  /** Shown, never written. */
  disabled?: boolean
  lockedWhen?: (form: FormState) => boolean
  /** Written unless the form is only looked at; in a form that locks all its rows it says nothing. */
  browseLocks?: boolean
  when?: (form: FormState) => boolean
  /** What becomes of the text when the person leaves the field. */
  leave?: (value: unknown) => unknown
  /** Said when the person leaves what he has written; it stays as it is. */
  doubt?: (value: unknown) => string | undefined
}

/** A list that some server is asked for when the form opens. */
export interface AskedList {
  /** Equal names are one list. */
  list: string
  /** Nothing: no answer, so that it is offered to ask again. A list that is refused is an empty one. */
  ask: () => Promise<Option[] | undefined>
}
/** A list that is known, one to ask for, or one that the form tells. */
export type Source = Listed | AskedList | ((form: FormState) => Option[])

type Of<K extends string, T = unknown> = K extends string ? RowSettings & { kind: K; label: string } & T : never
export type InputRow =
  | Of<TextKind | 'shown', { field: string; unit?: string; maxlength?: number; keyboard?: Keyboard }>
  /**
   * One code. `shows`: the field that holds its name; `fills`: other fields that follow from the choice. `always`: the form
   * starts with one, and it can only be changed.
   */
  | Of<
      'pick',
      { field: string; from: Source; shows?: string; fills?: (key: string, form: FormState) => Row; always?: boolean }
    >
  /** Codes joined by ",", on a sheet or in sight; one code out of a few in sight. */
  | Of<'many' | 'checks' | 'radio', { field: string; from: Source }>
  /**
   * `stamp`: the time of the picking goes with the day, or is picked as well. `typed`: may also be written by hand.
   * `starts`: where the wheels stand while there is no value.
   */
  | Of<'date', { field: string; stamp?: 'day' | 'now' | 'unseen' | 'minute'; typed?: boolean; starts?: unknown }>
/** Two or three numbers in one row. */
export type PairRow = Of<
  'pair',
  {
    fields: string[]
    input: 'integer' | 'decimal'
    between?: string
    units?: string[]
    /** What a screen reader calls them. */
    names?: string[]
  }
>
/** Boxes that each set a field of their own. */
export type TicksRow = Of<'ticks', { ticks: [label: string, field: string][]; yes: unknown; no: unknown }>
/** Province, city, county and, on the hazard side, town on wheels; what the record keeps of a choice is up to the form. */
export type RegionRowTable = Of<
  'region',
  { field: string; hazard?: boolean; at?: (form: FormState) => string; choose: (choice: RegionChoice) => Row }
>
/** Opens another page and takes its answer into the record. */
export type OpensRow = Of<
  'opens',
  {
    field: string
    route: Route
    query?: (form: FormState) => Row
    /** The event that brings the answer, or the key of the store under which it is left. */
    answer: { event: string } | { key: string }
    /** An answer has to be removed before another is taken: the fields that this empties. */
    removes?: string[]
    // eslint-disable-next-line @typescript-eslint/no-explicit-any
    take: (answer: any, form: FormState) => Row
  }
>
/**
 * Photos that the store sends by `post` once the record is saved; the field holds `KeptFile[]`. `atOnce`: so many can be
 * chosen in one go.
 */
export type PhotosRow = Of<'photos', { field: string; atOnce?: number }>
/** A row with a control of its own: it gets the row, and the form by `useForm()`. `photo`: the field tells where one lies. */
export type OwnRow = Of<'own', { field: string; control: Component; props?: Row; photo?: true }>
export interface Heading {
  kind: 'heading'
  label: string
  when?: RowSettings['when']
}
/** A box that shows or hides the rows below it and keeps nothing. */
export interface Fold {
  kind: 'fold'
  label: string
  rows: FormRow[]
  open?: boolean
  when?: RowSettings['when']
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
  when?: RowSettings['when']
  rows: (n: number) => Exclude<FormRow, Group>[]
}
export type FieldRow = InputRow | PairRow | TicksRow | RegionRowTable | OpensRow | PhotosRow | OwnRow
export type FormRow = FieldRow | Heading | Fold | Group
export const isField = (row: FormRow): row is FieldRow => !['heading', 'fold', 'group'].includes(row.kind)
export interface Section {
  title: string
  /** 'media': the files of the record. */
  rows: FormRow[] | 'media'
  /** Of a form with several records: the field that names the one whose files these are. The save tells it anew. */
  key?: string
  /** For a form whose parts stand in several places of its page. */
  part?: string
  when?: RowSettings['when']
}

/** Refuses an empty field, or whatever `refuse` says. */
export type Check = { message: string; onlineOnly?: boolean } & (
  { field: string; refuse?: undefined } | { field?: string; refuse: (record: Row, form: FormState) => boolean }
)

/** Fields that follow from others: after opening in this order, then whenever one of `from` changes. */
export interface Derived {
  from: string[]
  apply: (record: Row) => Row
}

/** What is said and done around a save. */
export interface SaveWords {
  /** While it runs; '' shows nothing. */
  busy?: string
  done?: string
  /** With a tick. */
  marked?: true
  doneAt?: 'top' | 'centre' | 'bottom'
  /** Followed by the reason of the refusal. */
  failed?: string
  failedAt?: 'top' | 'centre' | 'bottom'
  /** They are also said when there was no answer. */
  failedAlways?: true
  /** To a second tap. */
  again?: string
  /** The form stays so long after it was saved. */
  leaveAfter?: number
  /** Event for the app after a save, with its `payload`. */
  tells?: string
  payload?: unknown
}

export interface FormTable {
  /** Where the same form stands on several pages: what was typed on one is offered on all of them. */
  name?: string
  sections: Section[]
  /** What people call a record, in words that are said away from its page; otherwise by its first name or title. */
  called?: (record: Row) => string
  /** Panels of which one is open, or cards one under the other. */
  layout?: 'panels' | 'cards'
  /** Tested in this order; the first that fails is told. */
  checks: Check[]
  /** Blanks count as filled in. */
  blanksCount?: boolean
  derive?: Derived[]
  /** Opened as "browse" all rows are locked. */
  browse?: 'all'
  saving?: SaveWords
  /**
   * What was typed and not saved: offered again at the next opening (the default), or back without a question, but only
   * when the phone has closed the app.
   */
  drafts?: 'offered' | 'returned'
  /**
   * Field that tells of when a new record is, as the form sets it by itself. What was begun on an earlier day is of that
   * day or of today: the person is asked.
   */
  time?: string
  /** Fields that only make sense in one hand, when a colleague has changed the record as well. */
  together?: Unit[]
}

// ---- how rows are written
type More<K extends FieldRow['kind']> = Partial<Omit<Extract<FieldRow, { kind: K }>, 'kind' | 'label' | 'field'>>
const input =
  <K extends TextKind | 'shown'>(kind: K) =>
  (label: string, field: string, more: More<'text'> = {}): InputRow => ({ kind, label, field, ...more })
const choice =
  <K extends 'pick' | 'many' | 'checks' | 'radio'>(kind: K) =>
  (label: string, field: string, from: Source, more: More<K> = {}): InputRow =>
    ({ kind, label, field, from, ...more }) as InputRow

export const text = input('text')
/** A text that is often longer than its line. */
export const long = input('wrapped')
export const multiline = input('multiline')
export const integer = input('integer')
export const decimal = input('decimal')
export const phone = input('phone')
/** A number that may hold letters. */
export const code = input('code')
export const password = input('password')
export const shown = input('shown')
export const pick = choice('pick')
export const many = choice('many')
export const checks = choice('checks')
export const radio = choice('radio')
export const date = (label: string, field: string, more: More<'date'> = {}): InputRow => ({
  kind: 'date',
  label,
  field,
  ...(more.typed && { doubt: noDate }),
  ...more,
})
export const heading = (label: string, when?: RowSettings['when']): Heading => ({ kind: 'heading', label, when })
export const fold = (label: string, rows: FormRow[], open = false): Fold => ({ kind: 'fold', label, rows, open })
/** Direction and angle. */
export const attitude = (
  label: string,
  direction: string,
  angle: string,
  input: PairRow['input'] = 'integer',
  more: RowSettings = {},
): PairRow => ({
  kind: 'pair',
  label,
  fields: [direction, angle],
  input,
  between: '∠',
  names: ['倾向', '倾角'],
  ...more,
})
/** From the least to the most. */
export const range = (label: string, fields: [string, string], more: RowSettings = {}): PairRow => ({
  kind: 'pair',
  label,
  fields,
  input: 'decimal',
  between: '至',
  names: ['最小', '最大'],
  ...more,
})
export const counts = (label: string, fields: string[], units: string[], star?: true): PairRow => ({
  kind: 'pair',
  label,
  fields,
  units,
  input: 'integer',
  star,
})
/** Degrees, minutes and seconds. */
export const degrees = (label: string, fields: [string, string, string], more: RowSettings = {}): PairRow => ({
  kind: 'pair',
  label,
  fields,
  units: ['°', '′', '″'],
  names: ['度', '分', '秒'],
  input: 'decimal',
  ...more,
})
export const ticks = (
  label: string,
  ticks: TicksRow['ticks'],
  [yes, no]: [yes: unknown, no: unknown] = ['1', '0'],
  more: RowSettings = {},
): TicksRow => ({ kind: 'ticks', label, ticks, yes, no, ...more })
export const region = (
  label: string,
  field: string,
  choose: RegionRowTable['choose'],
  more: More<'region'> = {},
): RegionRowTable => ({ kind: 'region', label, field, choose, ...more })
export const opens = (label: string, field: string, page: Omit<OpensRow, 'kind' | 'label' | 'field'>): OpensRow => ({
  kind: 'opens',
  label,
  field,
  ...page,
})
export const photos = (label: string, field: string, more: More<'photos'> = {}): PhotosRow => ({
  kind: 'photos',
  label,
  field,
  ...more,
})
export const own = (control: Component, label: string, field: string, more: More<'own'> = {}): OwnRow => ({
  kind: 'own',
  control,
  label,
  field,
  ...more,
})
export const group = (
  label: string,
  max: number,
  rows: Group['rows'],
  more: Partial<Pick<Group, 'slots' | 'block' | 'when'>> = {},
): Group => ({ kind: 'group', label, max, rows, ...more })
export const star = { star: true } as const
export { dict } from '../codes'

// ---- how rows are read
/** Options that are known without asking anybody. */
export function optionsOf(from: Source, form?: FormState): Option[] {
  if (Array.isArray(from)) return from
  if (typeof from === 'function') return form ? from(form) : []
  return 'dict' in from ? dictionary.options(from.dict) : []
}

export function fieldsOf(row: FormRow): string[] {
  switch (row.kind) {
    case 'heading':
      return []
    case 'fold':
      return row.rows.flatMap(fieldsOf)
    case 'group':
      return Array.from({ length: row.slots ?? row.max }, (_, i) => row.rows(i + 1).flatMap(fieldsOf)).flat()
    case 'pair':
      return row.fields
    case 'ticks':
      return row.ticks.map(([, field]) => field)
    default:
      return [row.field]
  }
}

export const rowsOf = ({ rows }: Pick<Section, 'rows'>): FormRow[] => (rows === 'media' ? [] : rows)
/** All rows, those of folds after their fold. */
export const withFolded = (rows: FormRow[]): FormRow[] =>
  rows.flatMap((row) => (row.kind === 'fold' ? [row, ...withFolded(row.rows)] : [row]))
export const allRows = (table: Pick<FormTable, 'sections'>): FormRow[] => withFolded(table.sections.flatMap(rowsOf))

/** Rows that repeat, each time with its number. */
export const repeatedIn = (rows: FormRow[]): { row: Group; n: number }[] =>
  rows.flatMap((row) =>
    row.kind === 'group' ? Array.from({ length: row.slots ?? row.max }, (_, at) => ({ row, n: at + 1 })) : [],
  )

const filled = (value: unknown) => String(value ?? '') !== ''
/** Rows that a record fills: up to the last one that holds anything. */
export function rowsFilled(group: Group, record: Row): number {
  for (let n = group.slots ?? group.max; n > 0; n--)
    if (group.rows(n).some((row) => fieldsOf(row).some((field) => filled(record[field])))) return n
  return 0
}

/** What people call a record; '' when it has no name yet. */
export function nameIn(table: FormTable, record: Row): string {
  const named = allRows(table).find((row) => ['text', 'own', 'opens'].includes(row.kind) && 'star' in row && row.star)
  const first = named && fieldsOf(named)[0]
  return String((table.called ? table.called(record) : first && record[first]) ?? '')
}

/** The head of a row: what every control takes. */
export const headOf = (row: RowSettings & { label: string }, disabled: boolean): RowProps => ({
  label: row.label,
  star: row.star,
  above: row.above,
  placeholder: row.placeholder,
  disabled,
})
