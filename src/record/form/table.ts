/*
 * Types and functions for form tables. A form table describes a form: its sections of rows, its checks, and the
 * messages around a save. If a form needs a new kind of row or a new setting, add it here, so that every form table can
 * use it.
 */
import type { Component } from 'vue'
import { dictionary } from '@/common/script/dictionary'
import type { RowProps } from '@/components/form/FormRow.vue'
import type { Keyboard, TextKind } from '@/components/form/TextRow.vue'
import { warnUnlessDate } from '@/components/form/inputWarnings'
import type { RegionChoice } from '@/components/region/pickerAddress.vue'
import type { Option } from '@/core/options'
import type { Route, Row } from '@/platform/types'
import type { CodeList } from '../codes'
import type { FieldGroup } from '../merge'

/** The part of the form that functions in a form table can read. */
export interface FormState {
  readonly online: boolean
  /** How the form was opened: "browse", "edit" ... */
  readonly mode: string
  readonly record: Row
  /** Values that rows share while the form is open. They are never saved. */
  readonly flags: Row
  /** Whether a list of options could not be loaded, because the server did not respond. */
  isListMissing(from: OptionSource): boolean
}

export interface RowSettings {
  /**
   * Shows a star next to the label. The star has no effect of its own: `checks` decide which fields the user has to
   * fill in.
   */
  star?: boolean
  placeholder?: string
  /** Shows the label above the control. */
  above?: boolean
  /** Shows the value, but never lets the user change it. */
  disabled?: boolean
  lockedWhen?: (form: FormState) => boolean
  /** Locks the row in "browse" mode. Not needed in forms with `lockedWhenBrowsing: 'all'`, which lock all rows. */
  lockedWhenBrowsing?: boolean
  when?: (form: FormState) => boolean
  /** Returns the corrected value when the user leaves the field. */
  correctInput?: (value: unknown) => unknown
  /**
   * Called when the user leaves the field. Returns a warning if the value is doubtful. The value stays as it was typed.
   */
  warnAbout?: (value: unknown) => string | undefined
}

/** A list of options that is read from a server when the form opens. */
export interface ServerList {
  /** Name of the list. Rows that use the same name share one list. */
  list: string
  /**
   * Reads the list. `undefined`: no response, so the row offers to load the list again. If the server refuses, return
   * an empty list.
   */
  load: () => Promise<Option[] | undefined>
}
/** Where the options of a row come from: a known list, a list that a server returns, or a function. */
export type OptionSource = CodeList | ServerList | ((form: FormState) => Option[])

type RowOf<K extends string, T = unknown> = K extends string ? RowSettings & { kind: K; label: string } & T : never
export type InputRow =
  | RowOf<TextKind | 'shown', { field: string; unit?: string; maxlength?: number; keyboard?: Keyboard }>
  /** Selects one code. */
  | RowOf<
      'pick',
      {
        field: string
        from: OptionSource
        /** The field that stores the name of the code. */
        nameField?: string
        /** Returns other fields that follow from the choice. */
        fills?: (key: string, form: FormState) => Row
        /** The user can change the value, but not remove it. */
        always?: boolean
      }
    >
  /**
   * 'many': several codes, joined by ",", chosen in a bottom sheet. 'checks': the same, with visible checkboxes.
   * 'radio': one code, with visible options.
   */
  | RowOf<'many' | 'checks' | 'radio', { field: string; from: OptionSource }>
  | RowOf<
      'date',
      {
        field: string
        /**
         * The time that is stored with the day. Default: none. 'now': the current time; 'unseen': the current time, but
         * only the day is shown; 'minute': a time that the user picks.
         */
        stamp?: 'day' | 'now' | 'unseen' | 'minute'
        /** The user can also type the date. */
        typed?: boolean
        /** The date that the picker shows first while the field is empty. */
        starts?: unknown
        /** The user can change the date, but not clear it. */
        always?: boolean
      }
    >
/** Two or three numbers in one row. */
export type PairRow = RowOf<
  'pair',
  {
    fields: string[]
    input: 'integer' | 'decimal'
    between?: string
    units?: string[]
    /** Names of the inputs for screen readers. */
    names?: string[]
  }
>
/** Checkboxes that each set a field of their own. */
export type TicksRow = RowOf<'ticks', { ticks: [label: string, field: string][]; yes: unknown; no: unknown }>
/** Province, city and county, on the hazard side also town. `choose` returns the fields that the record stores. */
export type RegionRowTable = RowOf<
  'region',
  {
    field: string
    hazard?: boolean
    at?: (form: FormState) => string
    choose: (choice: RegionChoice, record: Row) => Row
  }
>
/** Opens another page, and takes the result of that page into the record. */
export type OpensRow = RowOf<
  'opens',
  {
    field: string
    route: Route
    query?: (form: FormState) => Row
    /** How the page that the row opens returns its result: as an event, or in `storage` under this key. */
    answer: { event: string } | { key: string }
    /** Adds a button that removes the result, by emptying these fields. */
    removes?: string[]
    // eslint-disable-next-line @typescript-eslint/no-explicit-any
    take: (answer: any, form: FormState) => Row
  }
>
/**
 * Photos that are uploaded after the save, to `FormStore.photoTarget`. The field holds `StoredFile[]`. `atOnce`: how
 * many photos can be chosen together.
 */
export type PhotosRow = RowOf<'photos', { field: string; atOnce?: number }>
/**
 * A row with its own component, which gets the row as a prop and the form from `useContainingForm()`. `photo`: the
 * field holds the path of a photo.
 */
export type OwnRow = RowOf<'own', { field: string; control: Component; props?: Row; photo?: true }>
export interface Heading {
  kind: 'heading'
  label: string
  when?: RowSettings['when']
}
/** A checkbox that shows or hides the rows below it. Its own state is not saved. */
export interface Fold {
  kind: 'fold'
  label: string
  rows: FormRow[]
  open?: boolean
  when?: RowSettings['when']
}
/**
 * A block of rows that repeats. `rows(n)` names the fields of block n. Blocks that the form does not show stay
 * unchanged in the record.
 */
export interface Group {
  kind: 'group'
  label: string
  /** If the form shows this many blocks, the user can't add another block. */
  max: number
  /** Number of blocks that the record has fields for. Default: `max`. */
  slots?: number
  /** Title of each block. The number of the block is added. */
  block?: string
  when?: RowSettings['when']
  rows: (n: number) => Exclude<FormRow, Group>[]
}
export type FieldRow = InputRow | PairRow | TicksRow | RegionRowTable | OpensRow | PhotosRow | OwnRow
export type FormRow = FieldRow | Heading | Fold | Group
export const isFieldRow = (row: FormRow): row is FieldRow => !['heading', 'fold', 'group'].includes(row.kind)
export interface Section {
  title: string
  /** 'media': the files of the record. */
  rows: FormRow[] | 'media'
  /**
   * In a form with several records: the field with the key of the record that the files belong to. The saved record has
   * to contain that key.
   */
  key?: string
  /** Name of a part, for a page that shows the sections of its form in several places. */
  part?: string
  when?: RowSettings['when']
}

/**
 * A check of the input before a save. A check with `refuse` fails if `refuse` returns `true`. Any other check fails if
 * its field is empty. After a check has stopped a save, the row of `field` shows the message.
 */
export type Check = { message: string; onlineOnly?: boolean } & (
  { field: string; refuse?: undefined } | { field?: string; refuse: (record: Row, form: FormState) => boolean }
)

/**
 * Calculates fields from other fields: when the form opens, and whenever a field in `from` changes. An entry can use
 * fields that earlier entries have calculated.
 */
export interface Derived {
  from: string[]
  apply: (record: Row) => Row
}

/** The messages that the user sees during and after a save, and the event that other pages get. */
export interface SaveMessages {
  /** Shown during the save; '' shows nothing. */
  busy?: string
  done?: string
  /** Shows `done` with a tick. */
  withTick?: true
  doneAt?: 'top' | 'centre' | 'bottom'
  /** Shown after a failed save, followed by the server's reason. */
  failed?: string
  failedAt?: 'top' | 'centre' | 'bottom'
  /** Shows `failed` after a save without a response, too. */
  failedAlways?: true
  /** Shown if the user taps the button again during the save. */
  again?: string
  /** Shown if the user opens the form again from an outdated list, after its only record was submitted. */
  alreadyDone?: string
  /** Milliseconds until the page closes after the save. */
  leaveAfter?: number
  /** Name of the event that tells other pages about the save. `payload` is sent with the event. */
  event?: string
  payload?: unknown
}

export interface FormTable {
  /**
   * Name of the form in the storage keys of its drafts. Pages with the same name share their drafts. Default: the
   * page's route.
   */
  name?: string
  sections: Section[]
  /**
   * Returns the name of a record for messages. Default: the value of the first row with a star whose kind is 'text',
   * 'own' or 'opens'.
   */
  nameOf?: (record: Row) => string
  /** 'panels' (default): only one section is open. 'cards': all sections are open, one below the other. */
  layout?: 'panels' | 'cards'
  /** Run in this order. The user sees the message of the first check that fails. */
  checks: Check[]
  /** Accepts a field that contains only spaces as filled in. */
  acceptsSpaces?: boolean
  derive?: Derived[]
  /** Locks all rows in "browse" mode. */
  lockedWhenBrowsing?: 'all'
  saveMessages?: SaveMessages
  /**
   * 'offered' (default): when the record is opened again, the app asks the user whether to restore the draft.
   * 'returned': for a form that returns its record to another page. The form has no draft. If the phone closes the app,
   * the input is restored without a question.
   */
  drafts?: 'offered' | 'returned'
  /**
   * The field with the date of a new record, which the form sets itself. If the record was started on an earlier day,
   * the user is asked which day the record belongs to.
   */
  timeField?: string
  /**
   * Whether the time in `timeField` only says when the text was published. If the response to the first save was lost but
   * the text was published, the same text with today's date is then published again only if the user agrees. Without
   * this, as in a patrol, the same input can be recorded again on each day.
   */
  isPublication?: boolean
  /**
   * Groups of fields that belong together, such as longitude and latitude. If a colleague has changed the record too,
   * all values of a group are taken from the same user.
   */
  fieldGroups?: FieldGroup[]
}

// ---- functions that build rows
type More<K extends FieldRow['kind']> = Partial<Omit<Extract<FieldRow, { kind: K }>, 'kind' | 'label' | 'field'>>
const input =
  <K extends TextKind | 'shown'>(kind: K) =>
  (label: string, field: string, more: More<'text'> = {}): InputRow => ({ kind, label, field, ...more })
const choice =
  <K extends 'pick' | 'many' | 'checks' | 'radio'>(kind: K) =>
  (label: string, field: string, from: OptionSource, more: More<K> = {}): InputRow =>
    ({ kind, label, field, from, ...more }) as InputRow

export const text = input('text')
/** Text that is often longer than one line: the field starts with one line and grows with the text. */
export const longText = input('wrapped')
export const multiline = input('multiline')
export const integer = input('integer')
export const decimal = input('decimal')
export const phone = input('phone')
/** An identifier of digits and letters. */
export const code = input('code')
export const password = input('password')
export const readOnlyText = input('shown')
export const pick = choice('pick')
export const many = choice('many')
export const checkboxRow = choice('checks')
export const radio = choice('radio')
export const date = (label: string, field: string, more: More<'date'> = {}): InputRow => ({
  kind: 'date',
  label,
  field,
  ...(more.typed && { warnAbout: warnUnlessDate }),
  ...more,
})
export const heading = (label: string, when?: RowSettings['when']): Heading => ({ kind: 'heading', label, when })
export const fold = (label: string, rows: FormRow[], open = false): Fold => ({ kind: 'fold', label, rows, open })
/** Returns a row for the orientation of a rock layer (产状): the direction and the angle of its slope. */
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
/** Returns a row for a minimum and a maximum. */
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
/** Returns a row for degrees, minutes and seconds. */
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
export const opensPage = (
  label: string,
  field: string,
  page: Omit<OpensRow, 'kind' | 'label' | 'field'>,
): OpensRow => ({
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
export const customRow = (control: Component, label: string, field: string, more: More<'own'> = {}): OwnRow => ({
  kind: 'own',
  control,
  label,
  field,
  ...more,
})
export const repeatedGroup = (
  label: string,
  max: number,
  rows: Group['rows'],
  more: Partial<Pick<Group, 'slots' | 'block' | 'when'>> = {},
): Group => ({ kind: 'group', label, max, rows, ...more })
export const star = { star: true } as const
export { dict } from '../codes'

// ---- functions that read a table
/** Returns the options that are known without a request. */
export function knownOptions(from: OptionSource, form?: FormState): Option[] {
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

export const rowsOfSection = ({ rows }: Pick<Section, 'rows'>): FormRow[] => (rows === 'media' ? [] : rows)
/** Returns the given rows, and after each fold the rows inside it. */
export const withFoldedRows = (rows: FormRow[]): FormRow[] =>
  rows.flatMap((row) => (row.kind === 'fold' ? [row, ...withFoldedRows(row.rows)] : [row]))
export const allRows = (table: Pick<FormTable, 'sections'>): FormRow[] =>
  withFoldedRows(table.sections.flatMap(rowsOfSection))

/** Returns every repeated block that the rows can contain, with its number. */
export const repeatedBlocks = (rows: FormRow[]): { row: Group; n: number }[] =>
  rows.flatMap((row) =>
    row.kind === 'group' ? Array.from({ length: row.slots ?? row.max }, (_, at) => ({ row, n: at + 1 })) : [],
  )

const filled = (value: unknown) => String(value ?? '') !== ''
/** Returns the number of the last repeated block that has a value. 0: all blocks are empty. */
export function lastFilledBlockNumber(group: Group, record: Row): number {
  for (let n = group.slots ?? group.max; n > 0; n--)
    if (group.rows(n).some((row) => fieldsOf(row).some((field) => filled(record[field])))) return n
  return 0
}

/** Returns the name of a record as users know it, or '' if it has none yet. */
export function recordName(table: FormTable, record: Row): string {
  const named = allRows(table).find((row) => ['text', 'own', 'opens'].includes(row.kind) && 'star' in row && row.star)
  const first = named && fieldsOf(named)[0]
  return String((table.nameOf ? table.nameOf(record) : first && record[first]) ?? '')
}

/** Returns the props that every control takes from its row. */
export const controlProps = (row: RowSettings & { label: string }, disabled: boolean): RowProps => ({
  label: row.label,
  star: row.star,
  above: row.above,
  placeholder: row.placeholder,
  disabled,
})
