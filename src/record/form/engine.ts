/* A form as a record being filled in, without a page or a component around it. */
import { reactive, ref, shallowReactive, shallowRef, watch } from 'vue'
import type { Option } from '@/core/options'
import { timeText } from '@/core/dates'
import { within } from '@/core/within'
import type { Row } from '@/platform/types'
import { changes } from './changes'
import { add, hasAny, nothing, stepsOf, withTheirs, type Achieved } from './saving'
import type { FormStore, OpenedForm, Outcome, Saving, Way } from './store'
import { allRows, fieldsOf, optionsOf, repeatedIn, rowsFilled } from './table'
import type { AskedList, Check, Fold, Group } from './table'
import type { FieldRow, FormState, FormTable, RowSettings, Source } from './table'

export interface FormHow {
  online?: () => boolean
  mode?: () => string
}
/** How the component around the form takes part in a save. */
export interface SaveHow {
  /** Notes what was achieved where it outlives the app. */
  keep?: () => Promise<unknown>
  /** Asks whether to send another one. */
  another?: () => Promise<boolean>
  /** Another way than the form's own store, for a page that saves several records in one go. */
  way?: Way
}
/** A disk that does not answer holds no save up for longer. */
const DISK = 2000
const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value))
const isBlank = (value: unknown) => (Array.isArray(value) ? !value.length : String(value ?? '') === '')

export function createForm(table: FormTable, first: FormStore, { online = () => true, mode = () => '' }: FormHow = {}) {
  let store = first

  // ---- the record: codes as the server has them; names are looked up when they are shown
  const record = reactive<Row>({})
  const flags = reactive<Row>({})
  const shown: FormState = {
    get online() {
      return online()
    },
    record,
    flags,
    get mode() {
      return mode()
    },
  }
  const rows = allRows(table)
  const state = ref<'loading' | 'ready' | 'failed'>('loading')
  /** Why it was not given, in the server's words. */
  const refusal = ref('')
  const opened = shallowRef<OpenedForm>({ record: {} })
  /** As it was opened or saved last: what differs is not saved yet. */
  let base: Row = {}

  // ---- what is locked, open and repeated
  const browsing = () => mode() === 'browse'
  const locked = () => !!opened.value.held || (browsing() && table.browse === 'all')
  const locks = (row: RowSettings): boolean =>
    !!row.disabled || locked() || (browsing() && !!row.browseLocks) || !!row.lockedWhen?.(shown)

  const counts = shallowReactive(new Map<Group, number>())
  const groups = rows.filter((row) => row.kind === 'group')
  /** At least so many as are filled; `anew`: and no more. */
  function count(anew: boolean) {
    for (const group of groups) {
      const filled = rowsFilled(group, record)
      counts.set(group, anew ? filled : Math.max(counts.get(group) ?? 0, filled))
    }
  }
  const folds = shallowReactive(new Map<Fold, boolean>())
  for (const row of rows) if (row.kind === 'fold') folds.set(row, !!row.open)

  // ---- lists that a server is asked for
  const lists = shallowReactive<{ [list: string]: Option[] }>({})
  const asked = new Map<string, AskedList>()
  for (const row of rows)
    if ('from' in row && typeof row.from === 'object' && 'ask' in row.from) asked.set(row.from.list, row.from)
  const ask = async ({ list, ask }: AskedList) => void (lists[list] = (await ask()) ?? lists[list] ?? [])
  const options = (from: Source): Option[] =>
    typeof from === 'object' && 'ask' in from ? (lists[from.list] ?? []) : optionsOf(from, shown)

  // ---- fields that follow from others
  const derived = table.derive ?? []
  const derive = (of: Row) => derived.reduce((all, { apply }) => Object.assign(all, apply(all)), of)
  for (const { from, apply } of derived)
    watch(
      () => from.map((field) => record[field]),
      () => state.value === 'ready' && Object.assign(record, apply(record)),
      { flush: 'sync' },
    )

  async function load(id: string): Promise<void> {
    state.value = 'loading'
    const [found] = await Promise.all([store.open(id), ...[...asked.values()].map(ask)])
    if (!found || found.refused) {
      refusal.value = found?.refused ?? ''
      state.value = 'failed'
      return
    }
    take(found)
    for (const group of groups) counts.set(group, 1)
    if (!found.isNew) count(true)
    state.value = 'ready'
  }

  /** As the form shows it. */
  const prepared = (of: Row | undefined) => derive(copy(of ?? {}))
  function take(found: OpenedForm) {
    for (const field in record) delete record[field]
    opened.value = found
    Object.assign(record, copy({ ...found.record, ...found.filled }))
    derive(record)
    base = { ...record }
    for (const coming of found.late ?? [])
      void coming.then((row) => row && opened.value === found && setBack(row, true))
  }
  /** As if the form had been opened with them. `blanks`: only where there is nothing yet. */
  function setBack(fields: Row, blanks = false) {
    const fresh = Object.entries(fields).filter(([field]) => !blanks || isBlank(record[field]))
    for (const to of [record, base]) Object.assign(to, Object.fromEntries(fresh))
  }

  /** Goes on in another store, with what was typed. false: it does not know the record, and all stays as it was. */
  async function moveTo(next: FormStore, id: string): Promise<boolean> {
    const found = await next.open(id)
    if (!found?.record || found.refused || !found.isNew !== !opened.value.isNew) return false
    const [typed, first] = [changes(record, base), base]
    store = next
    take(found)
    if (found.isNew) setBack(first, true)
    Object.assign(record, typed)
    return true
  }

  /** The first check that fails; then what is doubted and has not been said. */
  const doubts = new Map<string, string>()
  function missing(): Check | undefined {
    const empty = (value: unknown) => {
      const written = String(value ?? '')
      return !(table.blanksCount ? written : written.trim())
    }
    const fails = table.checks.find((check) => {
      if (!online() && check.onlineOnly) return false
      return check.refuse ? check.refuse(record, shown) : empty(record[check.field])
    })
    const [field] = doubts.keys()
    return fails ?? (field === undefined ? undefined : { field, message: [...doubts.values()].join('\n') })
  }

  // ---- saving
  let achieved = nothing()
  const together = {
    always: table.together,
    ifNew: repeatedIn(rows).map(({ row, n }) => row.rows(n).flatMap(fieldsOf)),
  }
  /** Reads the record again before a save, to keep what others changed. Nothing: it is new, or lies on the phone. */
  function mergesWith({ isNew, onPhone }: OpenedForm): (() => Promise<OpenedForm | undefined>) | undefined {
    if (isNew || onPhone) return undefined
    return store.again ?? (() => store.open(''))
  }

  async function save({ keep: write = async () => {}, another = async () => true, way = store }: SaveHow = {}) {
    const keep = () => within(DISK, write())
    const found = opened.value
    const typed = copy(record)
    const savingOf = (made = '', at = timeText()): Saving => ({
      opened: found,
      made,
      at,
      step: stepsOf(achieved, keep),
      options,
    })
    let whole = typed
    const again = mergesWith(found)
    if (again) {
      const read = async () => {
        const there = await again()
        return there && { ...there, record: there.record && !there.isNew ? prepared(there.record) : undefined }
      }
      const merged = await withTheirs(typed, prepared(found.record), read, together)
      if ('stands' in merged) return merged.stands
      whole = merged.record
    }
    const outcome: Outcome = found.isNew
      ? await add(way, { record: whole, typed: changes(typed, base) }, savingOf, achieved, keep, another)
      : await way.save(whole, savingOf())
    if (!outcome.ok) return outcome
    achieved = nothing()
    const saved = { ...whole, ...outcome.record }
    // Forms with drafts of that kind hand their record to the next page, which saves it: here it still counts as typed.
    if (table.drafts !== 'returned') {
      opened.value = { ...found, isNew: false, filled: undefined, late: undefined, record: saved }
      // What was typed while the save was running is not part of it.
      const since = changes(record, typed)
      base = { ...copy(saved) }
      Object.assign(record, saved, since)
    }
    return { ...outcome, added: !!found.isNew }
  }

  return {
    table,
    record,
    shown,
    state,
    refusal,
    opened,
    locked,
    locks,
    counts,
    folds,
    options,
    load,
    moveTo,
    /** The store to open from, when another one is known before anything was loaded. */
    openFrom: (next: FormStore) => void (store = next),
    missing,
    doubts,
    save,
    changed: (): Row => changes(record, base),
    setBack: (fields: Row) => setBack(fields),
    /** What the form had set by itself before anything was typed. */
    first: (): Row => ({ ...base }),
    /** What was typed at another time goes over what was opened; of a new record what had been set by itself then, too. */
    restore(fields: Row, before?: Achieved, first: Row = {}) {
      const set = Object.entries(first).filter(([, value]) => !isBlank(value))
      // Somebody may have filed it since.
      if (opened.value.isNew) setBack(Object.fromEntries(set))
      Object.assign(record, fields)
      achieved = { ...nothing(), ...before }
      count(false)
    },
    /** What earlier tries of a save have stored or sent; nothing: none did. */
    achieved: () => (hasAny(achieved) ? achieved : undefined),
  }
}
export type Form = ReturnType<typeof createForm>

/** Rows that only show a value or have it written by their control. */
export const isField = (row: { kind: string }): row is FieldRow => !['heading', 'fold', 'group'].includes(row.kind)
