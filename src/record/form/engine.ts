/* A form without a page or a component around it: opens its record, saves it, and takes up what was typed before. */
import { ref, triggerRef } from 'vue'
import { timeText } from '@/core/dates'
import { NewGuid } from '@/core/ids'
import { within } from '@/core/within'
import type { Row } from '@/platform/types'
import { withUnits } from '../merge'
import { changes } from './changes'
import { copy, fillIn, isBlank, type FormHow } from './filling'
import { laidOver, type Choose, type Typed } from './laidOver'
import { ownTimeOf } from './ownTime'
import {
  add,
  change,
  changedBy,
  RECORD_GONE,
  hasAny,
  isUnanswered,
  nothing,
  stepsOf,
  type New,
  type Try,
} from './saving'
import { stopped, type FormStore, type OpenedForm, type Outcome, type Saving, type Way } from './store'
import { allRows, fieldsOf, repeatedIn, type FormTable } from './table'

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
/** A disk that does not answer holds no save up for longer. */
const DISK = 2000

export function createForm(table: FormTable, first: FormStore, how: FormHow = {}) {
  let store = first
  const filling = fillIn(table, how)
  const { record, state, opened, gone } = filling
  const ownTime = ownTimeOf(table, filling)
  const rows = allRows(table)
  /** Why it was not given, in the server's words. */
  const refusal = ref('')

  // ---- opening
  /** Key of a new record, for fields that name it. */
  let id = ''
  async function openIn(from: FormStore): Promise<OpenedForm | undefined> {
    const found = await from.open(id)
    if (!from.onPhone || !found?.record) return found
    return { ...found, onPhone: true, key: found.key || (found.isNew ? id : String(found.record.GUID)) }
  }
  let turn = 0
  /** false: it did not come, or the form was opened anew since. */
  async function load(key: string): Promise<boolean> {
    const mine = ++turn
    id = key
    state.value = 'loading'
    const [found] = await Promise.all([openIn(store), filling.askLists()])
    if (mine !== turn) return false
    if (!found || found.refused) {
      refusal.value = found?.refused ?? ''
      state.value = 'failed'
      return false
    }
    const saved = opened.value.isNew ? {} : { ...record }
    filling.take(found)
    if (found.isNew) ownTime.comeAfter([saved])
    filling.openGroups(!!found.isNew)
    state.value = 'ready'
    return true
  }

  /** It stands there as the phone has another record. */
  const isCopy = () => !!opened.value.copied && !!opened.value.onPhone
  /** Goes on in another store, with what was typed. false: it does not know the record, and all stays as it was. */
  async function moveTo(next: FormStore): Promise<boolean> {
    const found = await openIn(next)
    if (!found?.record || found.refused || (!isCopy() && !found.isNew !== !opened.value.isNew)) return false
    const { fields, first } = ownOf()
    store = next
    // Nobody has typed what comes here.
    state.value = 'loading'
    filling.take(found)
    state.value = 'ready'
    if (found.isNew) {
      filling.setBack(first, true)
      filling.setBack(ownTime.in(first))
    }
    Object.assign(record, fields)
    return true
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
    return { ...Object.fromEntries(sent.map((field) => [field, record[field]])), ...changes(record, filling.base) }
  }

  /** Of a new record: what was typed, and what it had said by itself. What was only copied is neither. */
  function ownOf(): { fields: Row; first: Row; copied?: true } {
    const { base } = filling
    const { copied } = opened.value
    if (!copied) return { fields: changed(), first: { ...base } }
    const fields = withUnits(Object.keys(changed()), record, base, together)
    return { fields, first: changes(base, copied), copied: true }
  }

  /** Reads the record again before a save, to keep what others changed. Nothing: it is new, or lies on the phone. */
  function againOf(found: OpenedForm) {
    const { isNew, onPhone, record: came } = found
    if (isNew || onPhone) return undefined
    return async () => {
      const there = await (store.again ? store.again(found) : store.open(''))
      const isThere = there?.record && !(there as OpenedForm).isNew
      const gone = !!came && !isThere && (!store.again || !!(there as OpenedForm | undefined)?.isNew)
      return there && { ...there, gone, record: isThere ? filling.prepared(there.record) : undefined }
    }
  }

  const photoFields = rows.flatMap((row) => (row.kind === 'photos' ? [row.field] : []))
  /** It is another record from here on: with a key of its own, and of this moment where the form had set the time. */
  function renew(): void {
    const key = NewGuid()
    for (const field in record) if (id && record[field] === id) filling.setBack({ [field]: key })
    if (opened.value.key === id) opened.value.key = key
    triggerRef(opened)
    id = key
    ownTime.renew()
    ownTime.comeAfter(achieved.tries.map(({ data }) => data))
  }
  function dated(ofToday: boolean): void {
    if (!ofToday) return ownTime.stands()
    renew()
    for (const tried of achieved.tries) tried.other = true
  }

  async function save(how: SaveHow = {}): Promise<Outcome> {
    const { keep: write = async () => {}, another = async () => true, way = store } = how
    const keep = () => within(DISK, write())
    if (gone.value) return stopped(RECORD_GONE)
    const begun = ownTime.begunEarlier()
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
      async sentAs(fields) {
        const sent = achieved.tries.at(-1)
        if (!sent || !Object.keys(fields).length) return
        sent.as = { ...sent.as, ...copy(fields) }
        await keep()
      },
      take(fields) {
        filling.takeOver(fields)
        Object.assign(typed, copy(fields))
      },
      options: filling.options,
    })
    const fresh = (): New => ({
      record: (typed = copy(record)),
      typed: changes(typed, filling.base),
      // One more may come while the save is under way.
      get files() {
        return how.files?.()
      },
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
            { record: typed, came: filling.prepared(found.record), again, together },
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
      filling.base = copy(saved)
      Object.assign(record, saved, since)
    }
    return { ...outcome, added: !!found.isNew }
  }

  // ---- what outlives the form
  /** Keys of the records in a form of several: one that has none any more was deleted. */
  const keysIn = (of: Row): Row =>
    Object.fromEntries(Object.entries(of).filter(([field, key]) => field.endsWith('.GUID') && !isBlank(key)))
  let keys: Row = {}
  /** Taken up over a copy: what had stood in the record itself before somebody typed there. */
  let stood: Row | undefined
  /** As JSON keeps it: a field that the record did not have was empty. */
  const noted = (of: Row): Row => Object.fromEntries(Object.entries(of).map(([field, value]) => [field, value ?? null]))
  /** Nothing: all is saved. */
  function typedSoFar(): Typed | undefined {
    const { base } = filling
    const fields = Object.keys(changed())
    const isNew = !!opened.value.isNew && !gone.value
    if (!fields.length && !hasAny(achieved)) return undefined
    return {
      ...(isNew
        ? ownOf()
        : {
            fields: withUnits(fields, record, base, together),
            before: { ...noted(withUnits(fields, base, base, together)), ...keysIn(base), ...keys },
          }),
      ...(isCopy() && stood && { first: undefined, before: stood }),
      achieved: hasAny(achieved) ? achieved : undefined,
      ...(gone.value && { gone: true }),
    }
  }
  /** Nothing: it is new, and so was what was typed. */
  function overThere(typed: Typed) {
    // It may have been new when its draft was begun.
    const isKnown = typed.before ?? (typed.copied ? undefined : typed.first)
    return opened.value.isNew || !isKnown ? undefined : laidOver(typed, record, together)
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
      ? !isCopy() && (!!typed.gone || !!before)
      : Object.keys(keys).some((field) => isBlank(record[field]))
    const there = overThere(typed)
    if (there) {
      const { merged, clashes, ask } = there
      const chosen = clashes.length && choose ? await ask(choose) : {}
      if (!chosen) return false
      own = changes({ ...merged, ...chosen }, record)
    } else if (opened.value.isNew) {
      // What the form has said by itself gives way to what comes.
      const { copied = {} } = opened.value
      const said = Object.entries(first).filter(([field, value]) => !isBlank(value) && isBlank(copied[field]))
      filling.setBack(Object.fromEntries(said))
    }
    achieved = typed.achieved ?? nothing()
    Object.assign(record, own)
    stood = before
    // It stays typed, also where the phone's old copy says the same.
    if (isCopy()) for (const field in own) delete filling.base[field]
    // What is there as it stands here has arrived, or nobody wants it any more.
    if (!opened.value.isNew)
      for (const { typed } of achieved.tries) for (const field in typed) if (!(field in own)) delete typed[field]
    filling.count()
    return true
  }

  const { shown, locked, locks, counts, folds, options, lost, doubts, missing } = filling
  return {
    table,
    ...{ record, state, opened, gone, refusal, shown, locked, locks, counts, folds, options, lost, doubts, missing },
    load,
    isCopy,
    moveTo,
    /** The store to open from, when another one is known before anything was loaded. */
    openFrom: (next: FormStore) => void (store = next),
    save,
    changed,
    setBack: (fields: Row) => filling.setBack(fields),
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
      const there = overThere(typed)
      return !there || there.clashes.length > 0 || Object.keys(changes(there.merged, record)).length > 0
    },
  }
}
export type Form = ReturnType<typeof createForm>
