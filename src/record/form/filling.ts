/* A record while it is filled in: what its rows show, lock, offer and lack. */
import { reactive, ref, shallowReactive, shallowRef, watch } from 'vue'
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'
import { changes } from './changes'
import { RECORD_GONE } from './saving'
import type { OpenedForm } from './store'
import { allRows, optionsOf, rowsFilled } from './table'
import type { AskedList, Check, Fold, FormState, FormTable, Group, RowSettings, Source } from './table'

export interface FormHow {
  online?: () => boolean
  mode?: () => string
}
export const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value))
export const isBlank = (value: unknown) => (Array.isArray(value) ? !value.length : String(value ?? '') === '')

export function fillIn(table: FormTable, { online = () => true, mode = () => '' }: FormHow) {
  /** Codes as the server has them; names are looked up when they are shown. */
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
  /** What was typed belongs to a record that is there no more. */
  const gone = ref(false)

  // ---- what is locked, open and repeated
  const browsing = () => mode() === 'browse'
  const locked = () => !!opened.value.held || (browsing() && table.browse === 'all')
  const locks = (row: RowSettings): boolean =>
    !!row.disabled || locked() || (browsing() && !!row.browseLocks) || !!row.lockedWhen?.(shown)

  const counts = shallowReactive(new Map<Group, number>())
  const groups = rows.filter((row) => row.kind === 'group')
  /** At least so many as are filled; `anew`: and no more. */
  function count(anew = false) {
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
  async function ask({ list, ask }: AskedList): Promise<void> {
    const found = await ask()
    if (found) lists[list] = found
  }
  /** Asks again for a list that got no answer. Nothing: it is there. */
  const lost = (from: Source) =>
    typeof from === 'object' && 'ask' in from && !lists[from.list] ? () => ask(from) : undefined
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

  // ---- what is missing
  const doubts = new Map<string, string>()
  /** The first check that fails, unless it is saved `asItStands`; then what is doubted and has not been said. */
  function missing(asItStands = false): Check | undefined {
    // Nobody fills in the rest in vain.
    if (gone.value) return { field: '', message: RECORD_GONE }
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
    /** As it was opened or saved last: what differs is not saved yet. */
    base: {} as Row,
    ...{ record, shown, state, opened, gone, locked, locks, counts, count, folds, options, lost, doubts, missing },
    askLists: () => Promise.all([...asked.values()].map(ask)),
    /** As the form shows it. */
    prepared: (of: Row | undefined) => derive(copy(of ?? {})),

    take(found: OpenedForm) {
      for (const field in record) delete record[field]
      opened.value = found
      Object.assign(record, copy({ ...found.record, ...found.filled }))
      derive(record)
      this.base = { ...record }
      for (const coming of found.late ?? [])
        void coming.then((row) => row && opened.value === found && this.setBack(row, true))
    },
    /** As if the form had been opened with them. `blanks`: only where there is nothing yet. */
    setBack(fields: Row, blanks = false) {
      const fresh = Object.entries(fields).filter(([field]) => !blanks || isBlank(record[field]))
      for (const to of [record, this.base]) Object.assign(to, Object.fromEntries(fresh))
    },
    /** They count as typed where something was typed. */
    takeOver(fields: Row) {
      const typed = changes(record, this.base)
      Object.assign(record, copy(fields))
      for (const field in fields) if (!(field in typed)) this.base[field] = record[field]
    },
    /** As if only one of each had been there. */
    openGroups(isNew: boolean) {
      for (const group of groups) counts.set(group, 1)
      if (!isNew) count(true)
    },
  }
}
export type Filling = ReturnType<typeof fillIn>
