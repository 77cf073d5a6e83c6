/* The record of a form while the user fills it in. Also determines which rows are locked, which options they offer, and
   which input is missing. */
import { computed, reactive, ref, shallowReactive, shallowRef, watch } from 'vue'
import type { Option } from '@/core/options'
import type { Row } from '@/platform/types'
import { changedFieldValues } from './changedFields'
import { RECORD_GONE_MESSAGE } from './saving'
import type { OpenedForm } from './store'
import { allRows, knownOptions, lastFilledBlockNumber } from './table'
import type { ServerList, Check, Fold, FormState, FormTable, Group, RowSettings, OptionSource } from './table'

export interface FormOptions {
  isOnline?: () => boolean
  mode?: () => string
}
export const copyAsJson = <T>(value: T): T => JSON.parse(JSON.stringify(value))
export const isBlank = (value: unknown) => (Array.isArray(value) ? !value.length : String(value ?? '') === '')

export function createFormRecord(table: FormTable, { isOnline = () => true, mode = () => '' }: FormOptions) {
  /**
   * The current values of all fields. Codes are stored as the server has them; their names are looked up for display.
   */
  const record = reactive<Row>({})
  /** The record as it was opened or last saved. Fields of `record` with another value contain unsaved input. */
  let unchangedRecord: Row = {}
  const flags = reactive<Row>({})
  /** What the functions in a form table can read. */
  const readableForm: FormState = {
    get online() {
      return isOnline()
    },
    record,
    flags,
    get mode() {
      return mode()
    },
    isListMissing: (from) => !!retryOfList(from),
  }
  const rows = allRows(table)
  const state = ref<'loading' | 'ready' | 'failed'>('loading')
  const opened = shallowRef<OpenedForm>({ record: {} })
  /** Whether a restored draft belongs to a record that was deleted on the server. */
  const isGone = ref(false)

  // ---- locked, folded and repeated rows
  const isBrowsing = () => mode() === 'browse'
  const isLocked = () => !!opened.value.readOnlyBecause || (isBrowsing() && table.lockedWhenBrowsing === 'all')
  const isRowLocked = (row: RowSettings): boolean =>
    !!row.disabled || isLocked() || (isBrowsing() && !!row.lockedWhenBrowsing) || !!row.lockedWhen?.(readableForm)

  const blockCounts = shallowReactive(new Map<Group, number>())
  const groups = rows.filter((row) => row.kind === 'group')
  /** Shows at least as many repeated blocks as the record fills. `isExact`: shows exactly that many. */
  function updateBlockCounts(isExact = false) {
    for (const group of groups) {
      const filled = lastFilledBlockNumber(group, record)
      blockCounts.set(group, isExact ? filled : Math.max(blockCounts.get(group) ?? 0, filled))
    }
  }
  const openFolds = shallowReactive(new Map<Fold, boolean>())
  for (const row of rows) if (row.kind === 'fold') openFolds.set(row, !!row.open)

  // ---- lists that are read from a server
  const loadedLists = shallowReactive<{ [list: string]: Option[] }>({})
  const serverLists = new Map<string, ServerList>()
  for (const row of rows)
    if ('from' in row && typeof row.from === 'object' && 'load' in row.from) serverLists.set(row.from.list, row.from)
  async function loadList({ list, load }: ServerList): Promise<void> {
    const options = await load()
    if (options) loadedLists[list] = options
  }
  /** If a list of options did not load, returns a function that requests it again. `undefined`: the list has loaded. */
  const retryOfList = (from: OptionSource) =>
    typeof from === 'object' && 'load' in from && !loadedLists[from.list] ? () => loadList(from) : undefined
  const options = (from: OptionSource): Option[] =>
    typeof from === 'object' && 'load' in from ? (loadedLists[from.list] ?? []) : knownOptions(from, readableForm)

  // ---- fields that are derived from others
  const derived = table.derive ?? []
  const setDerivedFields = (row: Row) => derived.reduce((all, { apply }) => Object.assign(all, apply(all)), row)
  for (const { from, apply } of derived)
    watch(
      () => from.map((field) => record[field]),
      () => state.value === 'ready' && Object.assign(record, apply(record)),
      { flush: 'sync' },
    )

  // ---- checks
  const inputWarnings = new Map<string, string>()
  const isEmpty = (value: unknown) => {
    const text = String(value ?? '')
    return !(table.acceptsSpaces ? text : text.trim())
  }
  function fails(check: Check): boolean {
    if (!isOnline() && check.onlineOnly) return false
    return check.refuse ? check.refuse(record, readableForm) : isEmpty(record[check.field])
  }
  /**
   * Returns why the form can't be saved: the record was deleted, or a check fails. Otherwise returns the warnings about
   * doubtful values, or `undefined`. `skipsChecks`: returns a deleted record and warnings only.
   */
  function findInputProblem(skipsChecks = false): Check | undefined {
    // Report a deleted record before anything else, so that the user does not fill in the remaining fields for nothing.
    if (isGone.value) return { field: '', message: RECORD_GONE_MESSAGE }
    const failedCheck = skipsChecks ? undefined : table.checks.find(fails)
    const [field] = inputWarnings.keys()
    return failedCheck ?? (field === undefined ? undefined : { field, message: [...inputWarnings.values()].join('\n') })
  }
  const showsProblems = ref(false)
  /**
   * Makes the rows show which checks fail, until the user has corrected them. `problem`: what has stopped the save. If it
   * is not a check, or `undefined`, the rows show nothing.
   */
  const showProblems = (problem: Check | undefined) =>
    void (showsProblems.value = !!problem && table.checks.includes(problem))
  /** For each field with a problem that its row shows: the message of the first check that fails. */
  const fieldProblems = computed(() => {
    const problems = new Map<string, string>()
    for (const check of showsProblems.value ? table.checks : [])
      if (check.field && !problems.has(check.field) && fails(check)) problems.set(check.field, check.message)
    return problems
  })

  // ---- changing the record
  /** Sets fields without counting them as input. `onlyBlank`: sets only fields that are still empty. */
  function presetFields(fields: Row, onlyBlank = false): void {
    const fieldsToSet = Object.entries(fields).filter(([field]) => !onlyBlank || isBlank(record[field]))
    for (const one of [record, unchangedRecord]) Object.assign(one, Object.fromEntries(fieldsToSet))
  }
  /** Sets fields. They count as input only if the user had changed them before. */
  function setFieldsFromStore(fields: Row): void {
    const changed = changedFieldValues(record, unchangedRecord)
    Object.assign(record, copyAsJson(fields))
    for (const field in fields) if (!(field in changed)) unchangedRecord[field] = record[field]
  }
  /** Shows a record that was opened. */
  function setRecord(found: OpenedForm): void {
    for (const field in record) delete record[field]
    opened.value = found
    Object.assign(record, copyAsJson({ ...found.record, ...found.prefilled }))
    setDerivedFields(record)
    unchangedRecord = { ...record }
    for (const loading of found.lateFields ?? [])
      void loading.then((fields) => fields && opened.value === found && presetFields(fields, true))
  }

  return {
    get unchangedRecord() {
      return unchangedRecord
    },
    set unchangedRecord(saved: Row) {
      unchangedRecord = saved
    },
    ...{ record, readableForm, state, opened, isGone, isLocked, isRowLocked },
    ...{ blockCounts, updateBlockCounts, openFolds },
    ...{ options, retryOfList, inputWarnings, findInputProblem, showProblems, fieldProblems },
    ...{ presetFields, setFieldsFromStore, setRecord },
    loadLists: () => Promise.all([...serverLists.values()].map(loadList)),
    /** Returns a copy of a record with its derived fields, as the form shows it. */
    withDerivedFields: (row: Row | undefined) => setDerivedFields(copyAsJson(row ?? {})),
    /**
     * Sets how many blocks of each repeated group are shown: one for a new record, and all filled blocks of an existing
     * record.
     */
    resetBlockCounts(isNew: boolean) {
      for (const group of groups) blockCounts.set(group, 1)
      if (!isNew) updateBlockCounts(true)
    },
  }
}
export type FormRecord = ReturnType<typeof createFormRecord>
