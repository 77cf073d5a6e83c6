/* The record of a form while the user fills it in. Also determines which rows are locked, which options they offer, and
   which input is missing. */
import { reactive, ref, shallowReactive, shallowRef, watch } from 'vue'
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'
import { changedFieldValues } from './changedFields'
import { RECORD_GONE_MESSAGE } from './saving'
import type { OpenedForm } from './store'
import { allRows, knownOptions, lastFilledBlockNumber } from './table'
import type { AskedList, Check, Fold, FormState, FormTable, Group, RowSettings, Source } from './table'

export interface FormOptions {
  online?: () => boolean
  mode?: () => string
}
export const copyAsJson = <T>(value: T): T => JSON.parse(JSON.stringify(value))
export const isBlank = (value: unknown) => (Array.isArray(value) ? !value.length : String(value ?? '') === '')

export function createFormRecord(table: FormTable, { online = () => true, mode = () => '' }: FormOptions) {
  /**
   * The current values of all fields. Codes are stored as the server has them; their names are looked up for display.
   */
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
    isLost: (from) => !!lost(from),
  }
  const rows = allRows(table)
  const state = ref<'loading' | 'ready' | 'failed'>('loading')
  const opened = shallowRef<OpenedForm>({ record: {} })
  /** Whether a restored draft belongs to a record that was deleted on the server. */
  const gone = ref(false)

  // ---- locked, folded and repeated rows
  const browsing = () => mode() === 'browse'
  const locked = () => !!opened.value.readOnlyBecause || (browsing() && table.browse === 'all')
  const locks = (row: RowSettings): boolean =>
    !!row.disabled || locked() || (browsing() && !!row.browseLocks) || !!row.lockedWhen?.(shown)

  const counts = shallowReactive(new Map<Group, number>())
  const groups = rows.filter((row) => row.kind === 'group')
  /** Shows at least as many repeated blocks as the record fills. `exact`: shows exactly that many. */
  function count(exact = false) {
    for (const group of groups) {
      const filled = lastFilledBlockNumber(group, record)
      counts.set(group, exact ? filled : Math.max(counts.get(group) ?? 0, filled))
    }
  }
  const folds = shallowReactive(new Map<Fold, boolean>())
  for (const row of rows) if (row.kind === 'fold') folds.set(row, !!row.open)

  // ---- lists that are read from a server
  const lists = shallowReactive<{ [list: string]: Option[] }>({})
  const asked = new Map<string, AskedList>()
  for (const row of rows)
    if ('from' in row && typeof row.from === 'object' && 'ask' in row.from) asked.set(row.from.list, row.from)
  async function ask({ list, ask }: AskedList): Promise<void> {
    const found = await ask()
    if (found) lists[list] = found
  }
  /** If a list of options did not load, returns a function that requests it again. `undefined`: the list has loaded. */
  const lost = (from: Source) =>
    typeof from === 'object' && 'ask' in from && !lists[from.list] ? () => ask(from) : undefined
  const options = (from: Source): Option[] =>
    typeof from === 'object' && 'ask' in from ? (lists[from.list] ?? []) : knownOptions(from, shown)

  // ---- fields that are derived from others
  const derived = table.derive ?? []
  const derive = (of: Row) => derived.reduce((all, { apply }) => Object.assign(all, apply(all)), of)
  for (const { from, apply } of derived)
    watch(
      () => from.map((field) => record[field]),
      () => state.value === 'ready' && Object.assign(record, apply(record)),
      { flush: 'sync' },
    )

  // ---- checks
  const doubts = new Map<string, string>()
  /**
   * Returns why the form can't be saved: the record was deleted, or a check fails. Otherwise returns the warnings about
   * doubtful values, or `undefined`. `asItStands`: skips the checks.
   */
  function missing(asItStands = false): Check | undefined {
    // Report a deleted record before anything else, so that the user does not fill in the remaining fields for nothing.
    if (gone.value) return { field: '', message: RECORD_GONE_MESSAGE }
    const empty = (value: unknown) => {
      const written = String(value ?? '')
      return !(table.blanksCount ? written : written.trim())
    }
    const fails = table.checks.find((check) => {
      if (asItStands || (!online() && check.onlineOnly)) return false
      return check.refuse ? check.refuse(record, shown) : empty(record[check.field])
    })
    const [field] = doubts.keys()
    return fails ?? (field === undefined ? undefined : { field, message: [...doubts.values()].join('\n') })
  }

  return {
    /** The record as it was opened or last saved. Fields of `record` with another value contain unsaved input. */
    base: {} as Row,
    ...{ record, shown, state, opened, gone, locked, locks, counts, count, folds, options, lost, doubts, missing },
    askLists: () => Promise.all([...asked.values()].map(ask)),
    /** Returns a copy of a record with its derived fields, as the form shows it. */
    prepared: (of: Row | undefined) => derive(copyAsJson(of ?? {})),

    take(found: OpenedForm) {
      for (const field in record) delete record[field]
      opened.value = found
      Object.assign(record, copyAsJson({ ...found.record, ...found.prefilled }))
      derive(record)
      this.base = { ...record }
      for (const coming of found.lateFields ?? [])
        void coming.then((row) => row && opened.value === found && this.setBack(row, true))
    },
    /** Sets fields without counting them as input. `blanks`: sets only fields that are still empty. */
    setBack(fields: Row, blanks = false) {
      const fresh = Object.entries(fields).filter(([field]) => !blanks || isBlank(record[field]))
      for (const to of [record, this.base]) Object.assign(to, Object.fromEntries(fresh))
    },
    /** Sets fields. They count as input only if the user had changed them before. */
    takeOver(fields: Row) {
      const changed = changedFieldValues(record, this.base)
      Object.assign(record, copyAsJson(fields))
      for (const field in fields) if (!(field in changed)) this.base[field] = record[field]
    },
    /**
     * Sets how many blocks of each repeated group are shown: one for a new record, and all filled blocks of an existing
     * record.
     */
    openGroups(isNew: boolean) {
      for (const group of groups) counts.set(group, 1)
      if (!isNew) count(true)
    },
  }
}
export type FormRecord = ReturnType<typeof createFormRecord>
