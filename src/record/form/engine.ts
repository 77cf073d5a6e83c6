/* A form as a record being filled in, without a page or a component around it. */
import { reactive, ref, shallowReactive, shallowRef, triggerRef, watch } from 'vue'
import type { Option } from '@/core/options'
import { dayText, localDate, timeText } from '@/core/dates'
import { NewGuid } from '@/core/ids'
import { within } from '@/core/within'
import type { Row } from '@/platform/types'
import { isLeftOut, merge, withUnits } from '../merge'
import { changes } from './changes'
import {
  achievedBefore,
  add,
  change,
  changedBy,
  GONE,
  hasAny,
  isUnanswered,
  nothing,
  stepsOf,
  type Achieved,
  type New,
  type Try,
} from './saving'
import { stopped, type FormStore, type OpenedForm, type Outcome, type Saving, type Way } from './store'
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
  /** Asks whether a record that was begun on an earlier day is of today. Nothing: the person has not said. */
  isOfToday?: (begun: string) => Promise<boolean | undefined>
  /** Names of the files that wait for the record. */
  files?: () => string[]
  /** An earlier try stands by itself under this key, with the files that it had. */
  parted?: (key: string, files: string[]) => Promise<unknown>
  /** Another way than the form's own store, for a page that saves several records in one go. */
  way?: Way
}
/** What was typed and not saved, as it outlives the form. */
export interface Typed {
  /** What differs from the record that was opened, and what stood there. */
  fields: Row
  before?: Row
  /** Of a new record what the form had set by itself: the time of the first opening is the one that counts. */
  first?: Row
  achieved?: Achieved
  /** Its record is there no more. */
  gone?: boolean
}
/** Whose word stands where somebody else has changed the same fields: those that do not stay as they are there. */
export type Choose = (clashes: string[][], mine: Row, theirs: Row, came: Row) => Promise<Row | undefined>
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

  /** Key of a new record, for fields that name it. */
  let id = ''
  async function load(key: string): Promise<void> {
    id = key
    state.value = 'loading'
    const [found] = await Promise.all([store.open(id), ...[...asked.values()].map(ask)])
    if (!found || found.refused) {
      refusal.value = found?.refused ?? ''
      state.value = 'failed'
      return
    }
    const saved = opened.value.isNew ? {} : { ...record }
    take(found)
    if (found.isNew) comeAfter([saved])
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

  /** They count as typed where something was typed. */
  function takeOver(fields: Row) {
    const typed = changes(record, base)
    Object.assign(record, copy(fields))
    for (const field in fields) if (!(field in typed)) base[field] = record[field]
  }

  /** Goes on in another store, with what was typed. false: it does not know the record, and all stays as it was. */
  async function moveTo(next: FormStore): Promise<boolean> {
    const found = await next.open(id)
    if (!found?.record || found.refused || !found.isNew !== !opened.value.isNew) return false
    const [typed, first] = [changed(), base]
    store = next
    take(found)
    if (found.isNew) setBack(first, true)
    Object.assign(record, typed)
    return true
  }

  /** The first check that fails; then what is doubted and has not been said. */
  const doubts = new Map<string, string>()
  function missing(): Check | undefined {
    // Nobody fills in the rest in vain.
    if (gone.value) return { field: '', message: GONE }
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
  /** What differs from what was opened, and what a save without an answer may have changed there. */
  function changed(): Row {
    const sent = achieved.tries.flatMap(({ typed }) => Object.keys(changes(typed, record)))
    return { ...Object.fromEntries(sent.map((field) => [field, record[field]])), ...changes(record, base) }
  }

  /** Reads the record again before a save, to keep what others changed. Nothing: it is new, or lies on the phone. */
  function againOf(found: OpenedForm) {
    const { isNew, onPhone, record: came } = found
    if (isNew || onPhone) return undefined
    return async () => {
      const there = await (store.again ? store.again(found) : store.open(''))
      const isThere = there?.record && !(there as OpenedForm).isNew
      const gone = !!came && !isThere && (!store.again || !!(there as OpenedForm | undefined)?.isNew)
      return there && { ...there, gone, record: isThere ? prepared(there.record) : undefined }
    }
  }

  // ---- a new record and its day
  const stamped = rows.flatMap((row) => (row.kind === 'date' && row.stamp === 'now' ? [row.field] : []))
  const photoFields = rows.flatMap((row) => (row.kind === 'photos' ? [row.field] : []))
  const isOwnTime = (field: string) => !isBlank(base[field]) && base[field] === record[field]
  const set = (field: string, value: unknown) => (base[field] = record[field] = value)
  const ownTimes = () => [...stamped, ...(table.time ? [table.time] : [])]
  /** Of two records in the same second, the one that is begun later gets the next: they are told apart by it. */
  function comeAfter(earlier: Row[]): void {
    for (const field of ownTimes()) {
      const isOwn = isOwnTime(field)
      while (String(record[field]).length > 10 && earlier.some((one) => one[field] === record[field]))
        record[field] = timeText(new Date(+localDate(record[field])! + 1000))
      if (isOwn) base[field] = record[field]
    }
  }
  /** It is another record from here on: with a key of its own, and of this moment where the form had set the time. */
  function renew(): void {
    const key = NewGuid()
    for (const field in record) if (id && record[field] === id) set(field, key)
    if (opened.value.key === id) opened.value.key = key
    triggerRef(opened)
    id = key
    for (const field of ownTimes())
      if (isOwnTime(field)) set(field, String(base[field]).length > 10 ? timeText() : dayText())
    comeAfter(achieved.tries.map(({ data }) => data))
  }
  /** When a new record was begun that may be of today as well. */
  function begunEarlier(): string | undefined {
    const { time } = table
    const asks = time && opened.value.isNew && isOwnTime(time) && dayText(record[time]) !== dayText()
    return asks ? record[time] : undefined
  }
  function dated(ofToday: boolean): void {
    // Said once: it counts as typed.
    if (!ofToday) return void (base[table.time!] = '')
    renew()
    for (const tried of achieved.tries) tried.other = true
  }

  async function save(how: SaveHow = {}): Promise<Outcome> {
    const { keep: write = async () => {}, another = async () => true, way = store } = how
    const keep = () => within(DISK, write())
    if (gone.value) return stopped(GONE)
    const begun = begunEarlier()
    if (begun && how.isOfToday) {
      const ofToday = await how.isOfToday(begun)
      if (ofToday === undefined) return stopped('')
      dated(ofToday)
    }
    const found = opened.value
    let typed = copy(record)
    const savingOf = (made = '', at = timeText()): Saving => ({
      opened: found,
      made,
      at,
      tried: achieved.tries.map((one) => ({ ...one.data, ...changedBy(one) })),
      step: stepsOf(achieved, keep),
      async sends(fields) {
        const sent = achieved.tries.at(-1)
        if (!sent || !Object.keys(fields).length) return
        sent.as = { ...sent.as, ...copy(fields) }
        await keep()
      },
      take(fields) {
        takeOver(fields)
        Object.assign(typed, copy(fields))
      },
      options,
    })
    const fresh = (): New => ({
      record: (typed = copy(record)),
      typed: changes(typed, base),
      files: how.files?.(),
      apart: photoFields,
    })
    async function second(key: string, { other, files = [] }: Try) {
      const goesOn = other || (await another())
      if (goesOn && !other) renew()
      await how.parted?.(key, files)
      return goesOn && fresh()
    }
    const again = againOf(found)
    const outcome = found.isNew
      ? await add(way, fresh(), savingOf, achieved, keep, second, together)
      : again
        ? await change(
            way,
            { record: typed, came: prepared(found.record), again, together },
            savingOf(),
            achieved,
            keep,
          )
        : await way.save(typed, savingOf())
    if (!outcome.ok) return outcome
    achieved = nothing()
    const saved = { ...typed, ...outcome.record }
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

  // ---- what outlives the form
  /** Keys of the records in a form of several: one that has none any more was deleted. */
  const keysIn = (of: Row): Row =>
    Object.fromEntries(Object.entries(of).filter(([field, key]) => field.endsWith('.GUID') && !isBlank(key)))
  let keys: Row = {}
  /** Nothing: all is saved. */
  function typedSoFar(): Typed | undefined {
    const fields = Object.keys(changed())
    const isNew = !!opened.value.isNew && !gone.value
    if (!fields.length && !hasAny(achieved)) return undefined
    return {
      fields: isNew ? changed() : withUnits(fields, record, base, together),
      ...(isNew
        ? { first: { ...base } }
        : { before: { ...withUnits(fields, base, base, together), ...keysIn(base), ...keys } }),
      achieved: hasAny(achieved) ? achieved : undefined,
      ...(gone.value && { gone: true }),
    }
  }
  /** What stood there when a draft of this record was begun, which may have been a new one then. */
  const stoodThere = ({ before, first }: Typed) => (opened.value.isNew ? undefined : (before ?? first))
  /** A draft of a record that is there, laid over what it is by now. */
  function laidOver({ fields, before: known, achieved }: Typed, stood: Row) {
    const there = copy(record)
    // The server may have made a new record by itself: nobody has emptied what it does not know.
    const stoodOf = (field: string) => (known || !isBlank(there[field]) ? stood[field] : there[field])
    const before = Object.fromEntries(Object.keys(fields).map((field) => [field, stoodOf(field)]))
    const [mine, came] = [fields, before].map((of) => ({ ...there, ...of })) as [Row, Row]
    const tried = achievedBefore(achieved).tries.map(changedBy)
    const { record: merged, clashes } = merge(mine, came, there, together, tried)
    // The merge leaves keys and stamps to the save.
    const rest = Object.keys(fields).filter(isLeftOut)
    for (const field of rest) merged[field] = mine[field]
    return { merged, clashes, ask: (choose: Choose) => choose(clashes, mine, there, came) }
  }
  /**
   * What was typed at another time goes over what was opened; of a new record what had been set by itself then, too.
   * Where somebody else has changed the same since, `choose` tells the fields that stay as they were typed. false: the
   * person has not said, and nothing was touched.
   */
  async function restore(typed: Typed, choose?: Choose): Promise<boolean> {
    const { fields, before, first = {} } = typed
    let own = fields
    keys = keysIn(before ?? {})
    gone.value = opened.value.isNew
      ? !!typed.gone || !!before
      : Object.keys(keys).some((field) => isBlank(record[field]))
    const stood = stoodThere(typed)
    if (stood) {
      const { merged, clashes, ask } = laidOver(typed, stood)
      const chosen = clashes.length && choose ? await ask(choose) : {}
      if (!chosen) return false
      own = changes({ ...merged, ...chosen }, record)
    }
    if (!stood) setBack(Object.fromEntries(Object.entries(first).filter(([, value]) => !isBlank(value))))
    achieved = achievedBefore(typed.achieved)
    Object.assign(record, own)
    // What is there as it stands here has arrived, or nobody wants it any more.
    if (!opened.value.isNew)
      for (const { typed } of achieved.tries) for (const field in typed) if (!(field in own)) delete typed[field]
    count(false)
    return true
  }

  return {
    table,
    record,
    shown,
    state,
    refusal,
    opened,
    gone,
    locked,
    locks,
    counts,
    folds,
    options,
    lost,
    load,
    moveTo,
    /** The store to open from, when another one is known before anything was loaded. */
    openFrom: (next: FormStore) => void (store = next),
    missing,
    doubts,
    save,
    changed,
    setBack: (fields: Row) => setBack(fields),
    /** Saves that got no answer. */
    tries: () => achieved.tries,
    unanswered: () => isUnanswered(achieved),
    /** The last try was turned away, and its person reads that. */
    turnedAway(): void {
      const last = achieved.tries.at(-1)
      if (last) last.told = true
    },
    /** What a step has sent and nobody has answered. */
    unheard: (step: string): Row[] => (achieved.sent[step] ?? []).map(({ data }) => data),
    /** Key of a new record. */
    id: () => id,
    typedSoFar,
    restore,
    /** Whether a draft would change anything in what was opened. */
    adds: (typed: Typed): boolean => {
      const stood = stoodThere(typed)
      if (!stood) return true
      const { merged, clashes } = laidOver(typed, stood)
      return clashes.length > 0 || Object.keys(changes(merged, record)).length > 0
    },
  }
}
export type Form = ReturnType<typeof createForm>

/** Rows that only show a value or have it written by their control. */
export const isField = (row: { kind: string }): row is FieldRow => !['heading', 'fold', 'group'].includes(row.kind)
