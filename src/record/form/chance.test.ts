/*
 * Faults of a save come from crossing things: a lost answer, a colleague, a phone that closes the app, a new day. Here
 * they cross by themselves. A person fills in one record while steps are played at random; after each save, and at the
 * end with the network back, his words and those of others must be where they belong.
 *
 * CHANCE=<seed> plays others, CHANCE_RUNS=<n> more of them. What fails is printed with its steps: keep it in `known`.
 */
import fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Row } from '@/platform/types'
import { createForm, type Form, type Typed } from './engine'
import { answered, refused, type FormStore, type Saving, type Sent } from './store'
import { date, text, type FormTable } from './table'

vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))

type Kind = 'changed' | 'new' | 'adds'
/** Fields that come from one hand count as one. */
const UNITS = [['NAME'], ['TEL'], ['X', 'Y']]
const FIELDS = UNITS.flat()
const table: FormTable = {
  sections: [
    { title: '', rows: [...FIELDS.map((field) => text(field, field)), date('时间', 'TIME', { stamp: 'now' })] },
  ],
  checks: [],
  time: 'TIME',
  together: [['X', 'Y']],
}

type Step =
  | { does: 'types'; field: string; value: string }
  /** Types again what stood there when the form was opened. */
  | { does: 'takes back'; field: string }
  | { does: 'saves'; ends: 'well' | 'request lost' | 'answer lost' | 'refused'; another: boolean }
  | { does: 'closes'; restores: boolean; mine: boolean }
  | { does: 'next day'; ofToday: boolean }
  | { does: 'network'; there: boolean }
  | { does: 'colleague writes'; field: string; value: string }
  | { does: 'colleague deletes' }

const field = fc.constantFrom(...FIELDS)
const step: fc.Arbitrary<Step> = fc.oneof(
  { weight: 4, arbitrary: fc.record({ does: fc.constant('types' as const), field, value: fc.constantFrom('a', 'b') }) },
  { weight: 1, arbitrary: fc.record({ does: fc.constant('takes back' as const), field }) },
  {
    weight: 5,
    arbitrary: fc.record({
      does: fc.constant('saves' as const),
      ends: fc.constantFrom('well', 'request lost', 'answer lost', 'answer lost', 'refused'),
      another: fc.boolean(),
    }),
  },
  {
    weight: 2,
    arbitrary: fc.record({ does: fc.constant('closes' as const), restores: fc.boolean(), mine: fc.boolean() }),
  },
  { weight: 1, arbitrary: fc.record({ does: fc.constant('next day' as const), ofToday: fc.boolean() }) },
  { weight: 1, arbitrary: fc.record({ does: fc.constant('network' as const), there: fc.boolean() }) },
  {
    weight: 2,
    arbitrary: fc.record({ does: fc.constant('colleague writes' as const), field, value: fc.constantFrom('x', 'y') }),
  },
  { weight: 1, arbitrary: fc.record({ does: fc.constant('colleague deletes' as const) }) },
)

const unitOf = (one: string) => UNITS.find((unit) => unit.includes(one))!
const pickOf = (row: Row, fields: string[]): Row => Object.fromEntries(fields.map((one) => [one, row[one]]))
const valuesOf = (row: Row, unit: string[]) => unit.map((one) => String(row[one] ?? '')).join()

async function play(kind: Kind, steps: readonly Step[]) {
  let now = Date.parse('2026-03-16T08:00:00+08:00')
  const tick = (ms = 1000) => vi.setSystemTime((now += ms))
  tick()

  // ---- the server
  const rows: Row[] = []
  let keys = 0
  let reachable = true
  let ofToday = true
  let ends: (Step & { does: 'saves' })['ends'] = 'well'
  /** Key of the record that the person has open; '' for a new one. */
  let key = ''
  if (kind === 'changed') rows.push({ key: (key = 'k0'), NAME: '1', TEL: '2', X: '3', Y: '4' })
  const rowOf = (of: string) => rows.find((row) => row.key === of)

  // ---- the person
  /** What he has typed and not saved yet, by the first field of its unit: as he sees it, and when. */
  const hand = new Map<string, { values: string; at: number }>()
  /** As it was sent first, since it was opened or saved last. */
  const sent: typeof hand = new Map()
  /** The record as it was opened or saved last, and when. What was taken back to that is no word against others. */
  let seen: { record: Row; at: number } = { record: {}, at: now }
  const see = () => {
    seen = { record: { ...form?.record }, at: now }
    sent.clear()
  }
  const isOver = ([first, { values, at }]: [string, { values: string; at: number }], of: string) => {
    const since = values === valuesOf(seen.record, unitOf(first)) ? seen.at : at
    return (colleague.get(`${of} ${first}`) ?? 0) > since
  }
  const colleague = new Map<string, number>()
  let deleted = false
  let over = false
  let typedOn = new Set<string>()
  /** Records that he knows of; those that he has given up may have arrived. */
  let known = 0
  let givenUp = 0

  const found = (row?: Row) =>
    row ? (kind === 'new' ? { key: row.key as string, record: { ...row } } : row.key) : false
  const store: FormStore = {
    draft: 'x',
    async open(GUID) {
      if (!reachable) return undefined
      const there = key ? rowOf(key) : undefined
      if (there) return { record: { ...there }, key }
      return { record: { GUID, NAME: '', TEL: '', X: '', Y: '', TIME: today() + ' 08:00:00' }, isNew: true }
    },
    async save(record: Row, { made, at }: Saving) {
      if (!reachable || ends === 'request lost') return answered(undefined)
      if (ends === 'refused') return refused('no')
      const before = rowOf(key || made)
      expect(!(key || made) || before, 'a record that was deleted came back').toBeTruthy()
      const after: Row = before ?? { key: `k${++keys}`, own: true }
      for (const unit of before ? UNITS : []) {
        const typed = hand.get(unit[0]!)
        const later = typed && isOver([unit[0]!, typed], after.key)
        const allowed = [...(typed ? [typed.values] : []), ...(!typed || later ? [valuesOf(before!, unit)] : [])]
        expect(allowed, `${unit} after a save`).toContain(valuesOf(record, unit))
      }
      Object.assign(after, Object.fromEntries([...FIELDS, 'TIME'].map((one) => [one, record[one]])), { at })
      if (!before) rows.push(after)
      return ends === 'answer lost' ? answered(undefined) : { ok: true, keys: [after.key], record: { key: after.key } }
    },
    ...(kind !== 'changed' && {
      find: async ({ at }: Sent) => (reachable ? found(rows.find((row) => row.at === at)) : undefined),
    }),
    ...(kind === 'adds' && { onlyAdds: 'many' as const }),
  }
  const today = () => new Date(now + 8 * 3_600_000).toISOString().slice(0, 10)

  // ---- the phone
  let form: Form | undefined
  let draft: string | undefined
  const keep = () => {
    const typed = form!.typedSoFar()
    draft = typed && JSON.stringify(typed)
  }
  async function open(): Promise<void> {
    form = createForm(table, store)
    await form.load('id')
    if (form.state.value !== 'ready') form = undefined
  }
  async function takeUp({ restores, mine }: Step & { does: 'closes' }) {
    await open()
    if (!form) return
    // The point has no record any more; what he fills in from here on is a new one.
    if (key && !rowOf(key) && !(draft && restores)) return void (over = true)
    const last = draft && (JSON.parse(draft) as Typed)
    const differs = [...hand].some(
      (typed) => typed[1].values !== valuesOf(form!.record, unitOf(typed[0])) && !isOver(typed, key),
    )
    if (differs) expect(last && form.adds(last), 'what was typed is offered').toBe(true)
    if (!last) return void (typedOn = new Set())
    if (restores) {
      await form.restore(last, async (clashes, own) => {
        for (const fields of clashes) {
          const [first] = unitOf(fields[0]!)
          expect(colleague.has(`${key} ${first}`), 'what he is asked about was changed by somebody else').toBe(true)
          if (!mine) hand.delete(first!)
        }
        return mine ? pickOf(own, clashes.flat()) : {}
      })
      for (const typed of hand)
        if (!isOver(typed, key) && rowOf(key))
          expect(valuesOf(form.record, unitOf(typed[0])), `${typed[0]} is back`).toBe(typed[1].values)
    } else {
      if (last.achieved) givenUp++
      hand.clear()
      typedOn = new Set()
    }
    keep()
  }

  async function save({ another }: { another: boolean }) {
    if (!form) return
    const wasNew = !key
    for (const unit of UNITS)
      if (!sent.has(unit[0]!)) sent.set(unit[0]!, { values: valuesOf(form.record, unit), at: now })
    const outcome = await form.save({
      keep: async () => keep(),
      isOfToday: async () => {
        typedOn = new Set([ofToday ? today() : String(form!.record.TIME).slice(0, 10)])
        return ofToday
      },
      another: async () => another,
      parted: async () => known++,
    })
    if (!outcome.ok) return keep()
    if (wasNew) known++
    const row = rowOf(outcome.keys[0] || key)
    expect(row, 'what is called saved is there').toBeTruthy()
    for (const typed of hand)
      if (!isOver(typed, row!.key))
        expect(valuesOf(row!, unitOf(typed[0])), `${typed[0]} is called saved`).toBe(typed[1].values)
    if (wasNew && typedOn.size === 1) expect([...typedOn]).toContain(String(row!.TIME).slice(0, 10))
    hand.clear()
    typedOn = new Set()
    if (kind === 'adds') await open()
    else key = row!.key
    see()
    if (form) keep()
  }

  const type = (one: string, value: string) => {
    if (!form || form.record[one] === value) return
    form.record[one] = value
    const unit = unitOf(one)
    const values = valuesOf(form.record, unit)
    const before = sent.get(unit[0]!)
    // Typed again as it was sent, it is no later word.
    hand.set(unit[0]!, before?.values === values ? before : { values, at: now })
    typedOn.add(today())
    keep()
  }

  await open()
  see()
  const played: Step[] = [...steps]
  for (const now of played) {
    if (over) return
    tick()
    switch (now.does) {
      case 'types':
        type(now.field, now.value)
        break
      case 'takes back':
        type(now.field, String(seen.record[now.field] ?? ''))
        break
      case 'saves':
        ends = now.ends
        await save(now)
        break
      case 'closes':
        await takeUp(now)
        break
      case 'next day':
        tick(24 * 3_600_000)
        ofToday = now.ofToday
        break
      case 'network':
        reachable = now.there
        break
      case 'colleague writes': {
        const row = rows.at(-1)
        if (!row) break
        row[now.field] = now.value
        colleague.set(`${row.key} ${unitOf(now.field)[0]}`, +new Date())
        break
      }
      case 'colleague deletes':
        if (rows.length) deleted = true
        rows.length = 0
    }
  }

  // ---- the network is back, every question is answered
  tick()
  reachable = true
  ends = 'well'
  if (!form) await takeUp({ does: 'closes', restores: true, mine: true })
  if (over) return
  await save({ another: true })
  if (deleted) return
  expect(hand.size, 'everything is saved').toBe(0)
  if (kind !== 'changed') {
    expect(rows.length).toBeGreaterThanOrEqual(known)
    expect(rows.length, 'what he wanted once is there once').toBeLessThanOrEqual(known + givenUp)
  }
}

beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterAll(() => void vi.useRealTimers())

const seed = Number(process.env.CHANCE ?? 1)
const numRuns = Number(process.env.CHANCE_RUNS ?? 700)
test.each<Kind>(['changed', 'new', 'adds'])(
  'whatever crosses, the words of a record that is %s stay whose they are',
  async (kind) => {
    const steps = fc.array(step, { minLength: 2, maxLength: 10 })
    await fc.assert(
      fc.asyncProperty(steps, (steps) => play(kind, steps)),
      { seed, numRuns },
    )
  },
)
