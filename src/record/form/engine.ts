/* A form as a record being filled in, without a page or a component around it. */
import { reactive, ref, shallowReactive, shallowRef, watch } from 'vue'
import type { Option } from '@/core/options'
import { within } from '@/core/within'
import type { Row } from '@/platform/types'
import { changes } from './changes'
import type { FormStore, OpenedForm, Outcome, Saving } from './store'
import { allRows, optionsOf, rowsFilled, type AskedList, type Check, type Fold, type Group } from './table'
import type { FieldRow, FormState, FormTable, RowSettings, Source } from './table'

export interface FormHow {
  online?: () => boolean
  mode?: () => string
}
/** What tries to save have achieved so far. */
export interface Achieved {
  steps: { [name: string]: { data: string; result: unknown } }
  notes: Row
}
type Keep = () => Promise<unknown>
/** A disk that does not answer holds no save up for longer. */
const DISK = 2000
const nothing = (): Achieved => ({ steps: {}, notes: {} })
const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value))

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
  const locked = () => browsing() && table.browse === 'all'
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
  const derive = () => derived.forEach(({ apply }) => Object.assign(record, apply(record)))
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

  function take(found: OpenedForm) {
    for (const field in record) delete record[field]
    opened.value = found
    Object.assign(record, copy(found.record ?? {}))
    derive()
    base = { ...record }
  }

  /** Goes on in another store, with what was typed. false: it does not know the record, and all stays as it was. */
  async function moveTo(next: FormStore, id: string): Promise<boolean> {
    const found = await next.open(id)
    if (!found?.record || found.refused || !found.isNew !== !opened.value.isNew) return false
    const typed = changes(record, base)
    store = next
    take(found)
    Object.assign(record, typed)
    return true
  }

  /** The first check that fails. */
  function missing(): Check | undefined {
    const empty = (value: unknown) => {
      const written = String(value ?? '')
      return !(table.blanksCount ? written : written.trim())
    }
    return table.checks.find((check) => {
      if (!online() && check.onlineOnly) return false
      return check.refuse ? check.refuse(record, shown) : empty(record[check.field])
    })
  }

  // ---- saving
  let achieved = nothing()
  const saving = (keep: Keep): Saving => ({
    opened: opened.value,
    async step(name, data, run) {
      const now = JSON.stringify(data ?? null)
      const last = achieved.steps[name]
      if (last && last.data === now) return last.result as never
      const result = await run(last?.result as never)
      if (result === undefined) return undefined
      achieved.steps[name] = { data: now, result }
      keep()
      return result
    },
    note(name, value) {
      achieved.notes[name] = value
      return within(DISK, keep())
    },
    noted: (name) => achieved.notes[name],
    options,
  })

  /** `keep`: notes what was achieved where it outlives the app. */
  async function save(keep: Keep = async () => {}, send = store.save): Promise<Outcome> {
    const outcome = await send(copy(record), saving(keep))
    if (!outcome.ok) return outcome
    achieved = nothing()
    opened.value = { ...opened.value, isNew: false, record: { ...copy(record), ...outcome.record } }
    // What such a form hands on to the next page may lie nowhere else yet.
    if (table.drafts !== 'returned') base = { ...record }
    return outcome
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
    /** For a record that is not there yet. */
    openFrom: (next: FormStore) => void (store = next),
    missing,
    save,
    changed: (): Row => changes(record, base),
    /** As if the form had been opened with them. */
    setBack(fields: Row) {
      Object.assign(record, fields)
      Object.assign(base, fields)
    },
    /** What was typed at another time goes over what was opened. */
    restore(fields: Row, before: Achieved = nothing()) {
      Object.assign(record, fields)
      achieved = before
      count(false)
    },
    achieved: () => achieved,
  }
}
export type Form = ReturnType<typeof createForm>

/** Rows that only show a value or have it written by their control. */
export const isField = (row: { kind: string }): row is FieldRow => !['heading', 'fold', 'group'].includes(row.kind)
