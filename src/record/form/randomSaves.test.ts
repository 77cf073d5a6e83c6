/*
 * Most errors in saves only show when several events coincide: a lost response, a colleague's change, a closed app, a
 * new day. This test plays such events in random order while a user fills in a record. After each save, and at the end,
 * the record must contain the right values of the user and of colleagues. With a good connection the first tap must
 * save, without a needless question.
 *
 * CHANCE=<seed> plays other steps, CHANCE_RUNS=<n> sets the number of runs. A failure is printed with its steps.
 */
import fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { NewGuid } from '@/core/ids'
import { dayText, timeText } from '@/core/dates'
import type { Row } from '@/platform/types'
import { createForm, type Form } from './engine'
import type { DraftInput } from './applyDraft'
import {
  outcomeOf,
  refusedOutcome,
  type FormStore,
  type FoundRecord,
  type SaveContext,
  type SearchResult,
  type UnconfirmedRequest,
} from './store'
import { date, photos, text, type FormTable } from './table'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))

type RecordType = 'changed' | 'new' | 'append-only'
/** Field groups: X and Y have to come from the same user. */
const GROUPS = [['NAME'], ['DAY'], ['X', 'Y']]
const FIELDS = GROUPS.flat()
const table: FormTable = {
  sections: [
    {
      title: '',
      rows: [
        ...FIELDS.map((field) => (field === 'DAY' ? date(field, field) : text(field, field))),
        date('时间', 'TIME', { stamp: 'now' }),
        photos('', 'PHOTOS'),
      ],
    },
  ],
  checks: [],
  timeField: 'TIME',
  fieldGroups: [['X', 'Y']],
}

type Step =
  | { does: 'types'; field: string; value: string }
  /** The user changes a field back to the value that it had when the record was opened or last saved. */
  | { does: 'takes back'; field: string }
  | { does: 'photographs' }
  | { does: 'saves'; ends: 'well' | 'request lost' | 'response lost' | 'refused'; another: boolean }
  | { does: 'closes'; restores: boolean; mine: boolean }
  | { does: 'next day'; ofToday: boolean }
  | { does: 'network'; reachable: boolean }
  | { does: 'colleague writes'; field: string; value: string }
  | { does: 'colleague deletes' }

const field = fc.constantFrom(...FIELDS)
const step: fc.Arbitrary<Step> = fc.oneof(
  { weight: 4, arbitrary: fc.record({ does: fc.constant('types' as const), field, value: fc.constantFrom('a', 'b') }) },
  { weight: 1, arbitrary: fc.record({ does: fc.constant('takes back' as const), field }) },
  { weight: 1, arbitrary: fc.record({ does: fc.constant('photographs' as const) }) },
  {
    weight: 5,
    arbitrary: fc.record({
      does: fc.constant('saves' as const),
      ends: fc.constantFrom('well', 'request lost', 'response lost', 'response lost', 'refused'),
      another: fc.boolean(),
    }),
  },
  {
    weight: 2,
    arbitrary: fc.record({ does: fc.constant('closes' as const), restores: fc.boolean(), mine: fc.boolean() }),
  },
  { weight: 1, arbitrary: fc.record({ does: fc.constant('next day' as const), ofToday: fc.boolean() }) },
  { weight: 1, arbitrary: fc.record({ does: fc.constant('network' as const), reachable: fc.boolean() }) },
  {
    weight: 2,
    arbitrary: fc.record({
      does: fc.constant('colleague writes' as const),
      field,
      value: fc.constantFrom('a', 'x', 'y'),
    }),
  },
  { weight: 1, arbitrary: fc.record({ does: fc.constant('colleague deletes' as const) }) },
)

const groupOf = (one: string) => GROUPS.find((group) => group.includes(one))!
const pickOf = (row: Row, fields: string[]): Row => Object.fromEntries(fields.map((one) => [one, row[one]]))
/** Returns the values as one text, without the time that the server adds to a day. */
const valuesOf = (row: Row, group: string[]) =>
  group.map((one) => String(row[one] ?? '').slice(0, one === 'DAY' ? 10 : undefined)).join()
const valueFor = (field: string, value: string) => (field === 'DAY' ? `2024-05-0${'abxy'.indexOf(value) + 1}` : value)
const namesOf = (record: Row): string[] => (record.PHOTOS ?? []).map(({ path }: Row) => path)

/** Plays the steps and checks the result. `ownKeys`: the server gives each new record a key of its own. */
async function play(recordType: RecordType, ownKeys: boolean, steps: readonly Step[]) {
  let now = Date.parse('2026-03-16T08:00:00+08:00')
  const tick = (ms = 1000) => vi.setSystemTime((now += ms))
  tick()

  // ---- the server
  const rows: Row[] = []
  let keys = 0
  let reachable = true
  let ofToday = true
  let ends: (Step & { does: 'saves' })['ends'] = 'well'
  /** Key of the record that the user has open; '' for a new record. */
  let key = ''
  if (recordType === 'changed') rows.push({ key: (key = 'k0'), NAME: '1', DAY: '2024-04-01 00:00:00', X: '3', Y: '4' })
  const rowOf = (of: string) => rows.find((row) => row.key === of)

  // ---- the user
  /**
   * Unsaved input, by the first field of its group: the values as the user sees them, and the time when they were
   * typed.
   */
  const unsavedInput = new Map<string, { values: string; at: number }>()
  /** Input of all saves without a response since the last successful save. */
  let unconfirmedInputs: (typeof unsavedInput)[] = []
  /**
   * The record as it was opened or last saved, and the time when that happened. If the user types a value of this
   * record again, that value does not replace a colleague's later change.
   */
  let lastSeen: { record: Row; at: number } = { record: {}, at: now }
  const noteSeen = () => void (lastSeen = { record: { ...form?.record }, at: now })
  const isOverwritten = ([first, { at }]: [string, { at: number }], of: string) =>
    (colleagueChanges.get(`${of} ${first}`) ?? 0) > at
  const colleagueChanges = new Map<string, number>()
  let deleted = false
  let isFinished = false
  let typingDays = new Set<string>()
  /**
   * Keys of the records that the user knows to be saved. The server may have more records: the user can discard a draft
   * that has already arrived there.
   */
  const knownRecords = new Set<string>()
  let discardedCount = 0
  /** The photos that the user has taken, each with the key of its record. '': the record is not saved yet. */
  const photoOwners = new Map<string, string>()

  function found(row?: Row): SearchResult<FoundRecord> {
    if (!row) return 'absent'
    return recordType === 'new' ? { key: row.key, record: { ...row } } : { key: row.key }
  }
  const store: FormStore = {
    draftKey: 'x',
    async open(GUID) {
      if (!reachable) return undefined
      const existing = key ? rowOf(key) : undefined
      if (existing) return { record: { ...existing }, key }
      return { record: { GUID, NAME: '', DAY: '', X: '', Y: '', TIME: timeText(), PHOTOS: [] }, isNew: true }
    },
    async save(record: Row, { existingKey, at }: SaveContext) {
      if (!reachable || ends === 'request lost') return outcomeOf(undefined)
      if (ends === 'refused') return refusedOutcome('no')
      const before = rowOf(key || existingKey)
      expect(!(key || existingKey) || before, 'a deleted record is not stored again').toBeTruthy()
      const after: Row = before ?? { key: ownKeys ? `k${++keys}` : record.GUID }
      if (!before) expect(rowOf(after.key), 'a new record has a new key').toBeUndefined()
      for (const group of before ? GROUPS : []) {
        const typed = unsavedInput.get(group[0]!)
        const later = typed && isOverwritten([group[0]!, typed], after.key)
        const allowed = [...(typed ? [typed.values] : []), ...(!typed || later ? [valuesOf(before!, group)] : [])]
        expect(allowed, `${group} after a save`).toContain(valuesOf(record, group))
      }
      Object.assign(after, pickOf(record, [...FIELDS, 'TIME']), { at, sent: record, photos: namesOf(record) })
      if (after.DAY) after.DAY = `${after.DAY.slice(0, 10)} 00:00:00`
      if (!before) rows.push(after)
      return ends === 'response lost'
        ? outcomeOf(undefined)
        : { ok: true, keys: [after.key], record: { key: after.key } }
    },
    ...(recordType !== 'changed' && {
      async find({ data, at }: UnconfirmedRequest) {
        const isSent = (row: Row) =>
          ownKeys ? (recordType === 'append-only' ? row.TIME === data.TIME : row.at === at) : row.key === data.GUID
        if (!reachable) return 'noResponse'
        return found(rows.find(isSent))
      },
    }),
    ...(recordType === 'append-only' && { appendOnly: 'many' as const }),
  }

  // ---- the phone
  let form: Form | undefined
  let draft: string | undefined
  const keep = () => {
    const typed = form!.unsavedInput()
    draft = typed && JSON.stringify({ id: form!.keyIfNew(), ...typed })
  }
  async function open(id: string = NewGuid()): Promise<void> {
    form = createForm(table, store)
    await form.load(id)
    if (form.state.value === 'ready') noteSeen()
    else form = undefined
  }
  async function reopen({ restores, mine }: Step & { does: 'closes' }) {
    const last = draft && (JSON.parse(draft) as DraftInput & { id: string })
    await open(last ? last.id : undefined)
    if (!form) return
    // Stop here if the existing record was deleted and no draft of it is restored: further input would belong to a new
    // record.
    if (key && !rowOf(key) && !(last && restores)) return void (isFinished = true)
    const differs = [...unsavedInput].some(
      (typed) => typed[1].values !== valuesOf(form!.record, groupOf(typed[0])) && !isOverwritten(typed, key),
    )
    if (differs) expect(last && form.wouldChangeRecord(last), 'input is offered as a draft').toBe(true)
    if (!last) return void (typingDays = new Set())
    if (restores) {
      await form.restore(last, async (clashes, own) => {
        for (const fields of clashes) {
          const [first] = groupOf(fields[0]!)
          expect(
            colleagueChanges.has(`${key} ${first}`),
            'the user is asked only about fields that a colleague changed',
          ).toBe(true)
          if (!mine) unsavedInput.delete(first!)
        }
        return mine ? pickOf(own, clashes.flat()) : {}
      })
      for (const typed of unsavedInput)
        if (!isOverwritten(typed, key) && rowOf(key))
          expect(valuesOf(form.record, groupOf(typed[0])), `${typed[0]} is restored`).toBe(typed[1].values)
    } else {
      if (last.achieved) discardedCount++
      for (const photo of namesOf(last.fields)) photoOwners.delete(photo)
      for (const row of rows) row.photos = []
      unsavedInput.clear()
      unconfirmedInputs = []
      typingDays = new Set()
      if (form.opened.value.isNew) await open()
    }
    keep()
  }

  const checkPhotos = ({ key, photos }: Row) =>
    photos.forEach((photo: string) =>
      expect(photoOwners.get(photo), 'a photo stays with the record that it was sent with').toBe(key),
    )
  /** Assigns uploaded photos to their record. */
  const bind = (to: string, photos: string[]) => photos.forEach((photo) => photoOwners.set(photo, to))
  async function save({ another }: { another: boolean }) {
    if (!form) return
    const wasNew = !key
    const isGood = reachable && ends === 'well'
    const isGone = !!key && !rowOf(key)
    let declined = false
    const currentValues = new Map(
      GROUPS.map((group) => [group[0]!, { values: valuesOf(form!.record, group), at: now }]),
    )
    const outcome = await form.save({
      storeProgress: async () => keep(),
      fileNames: () => namesOf(form!.record),
      askIsOfToday: async () => {
        typingDays = new Set([ofToday ? dayText() : String(form!.record.TIME).slice(0, 10)])
        return ofToday
      },
      confirmSecondRecord: async () => {
        const isAsSent = GROUPS.every((group) => valuesOf(form!.record, group) === valuesOf(rows.at(-1)!.sent, group))
        expect(isAsSent, 'the user is not asked to send the same input again').toBe(false)
        declined = !another
        return another
      },
      onSeparated: async (key, names) => {
        knownRecords.add(key)
        bind(key, names)
        form!.record.PHOTOS = form!.record.PHOTOS.filter(({ path }: Row) => !names.includes(path))
      },
    })
    if (declined) checkPhotos(rows.at(-1)!)
    if (isGood && !isGone && !declined)
      expect(outcome, 'with a good connection the first tap saves').toMatchObject({ ok: true })
    if (!outcome.ok) {
      if (outcome.noResponse === 'sent') unconfirmedInputs.push(currentValues)
      return keep()
    }
    const row = rowOf(outcome.keys[0] || key)
    expect(row, 'a record that is reported as saved is stored').toBeTruthy()
    if (wasNew) knownRecords.add(row!.key)
    for (const typed of unsavedInput)
      if (!isOverwritten(typed, row!.key))
        expect(valuesOf(row!, groupOf(typed[0])), `${typed[0]} is stored`).toBe(typed[1].values)
    if (wasNew && typingDays.size === 1) expect([...typingDays]).toContain(String(row!.TIME).slice(0, 10))
    bind(row!.key, namesOf(form.record))
    unsavedInput.clear()
    unconfirmedInputs = []
    typingDays = new Set()
    if (recordType === 'append-only') await form.load(NewGuid())
    else key = row!.key
    noteSeen()
    keep()
  }

  const type = (field: string, value: string) => {
    if (!form || form.record[field] === value) return
    form.record[field] = value
    const first = groupOf(field)[0]!
    const values = valuesOf(form.record, groupOf(field))
    // If the user types a value that the form has shown or sent before, the input counts as typed at that earlier time:
    // a colleague's later change may stay.
    const opened = { values: valuesOf(lastSeen.record, groupOf(field)), at: lastSeen.at }
    const before = [opened, ...unconfirmedInputs.map((words) => words.get(first)!)].filter(
      (word) => word.values === values,
    )
    unsavedInput.set(first, { values, at: Math.min(now, ...before.map(({ at }) => at)) })
    typingDays.add(dayText())
    keep()
  }

  await open()
  const played: Step[] = [...steps]
  for (const now of played) {
    if (isFinished) return
    tick()
    switch (now.does) {
      case 'types':
        type(now.field, valueFor(now.field, now.value))
        break
      case 'takes back':
        type(now.field, String(lastSeen.record[now.field] ?? ''))
        break
      case 'photographs': {
        if (recordType !== 'append-only' || !form) break
        const path = timeText()
        photoOwners.set(path, '')
        form.record.PHOTOS = [...form.record.PHOTOS, { path }]
        keep()
        break
      }
      case 'saves':
        ends = now.ends
        await save(now)
        break
      case 'closes':
        await reopen(now)
        break
      case 'next day':
        tick(24 * 3_600_000)
        ofToday = now.ofToday
        break
      case 'network':
        reachable = now.reachable
        break
      case 'colleague writes': {
        const row = rows.at(-1)
        if (!row) break
        row[now.field] = valueFor(now.field, now.value)
        colleagueChanges.set(`${row.key} ${groupOf(now.field)[0]}`, +new Date())
        break
      }
      case 'colleague deletes':
        if (rows.length) deleted = true
        rows.length = 0
    }
  }

  // ---- the phone is online again, and the user answers every question
  tick()
  reachable = true
  ends = 'well'
  if (!form) await reopen({ does: 'closes', restores: true, mine: true })
  if (isFinished) return
  await save({ another: true })
  if (deleted) return
  expect(unsavedInput.size, 'everything is saved').toBe(0)
  if (recordType === 'changed') return
  expect(rows.length).toBeGreaterThanOrEqual(knownRecords.size)
  expect(rows.length, 'each record is stored once').toBeLessThanOrEqual(knownRecords.size + discardedCount)
  if (recordType === 'new') return
  expect(new Set(rows.map(({ TIME }) => TIME)).size, 'each record has a time of its own').toBe(rows.length)
  expect([...photoOwners.values()], 'each photo belongs to a record').not.toContain('')
  rows.forEach(checkPhotos)
}

beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterAll(() => void vi.useRealTimers())

const seed = Number(process.env.CHANCE ?? 1)
const numRuns = Number(process.env.CHANCE_RUNS ?? 700)
test.each<RecordType>(['changed', 'new', 'append-only'])(
  'after random events, a record that is %s contains the right values of the user and of colleagues',
  async (recordType) => {
    const steps = fc.array(step, { minLength: 2, maxLength: 20, size: 'max' })
    await fc.assert(
      fc.asyncProperty(fc.boolean(), steps, (ownKeys, steps) => play(recordType, ownKeys, steps)),
      { seed, numRuns },
    )
  },
  600_000,
)
