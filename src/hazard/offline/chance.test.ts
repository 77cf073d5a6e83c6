/*
 * One record lies on the phone and on the server. Its person writes here and there, uploads on a bad line, goes on while
 * that is under way, begins a second upload; a colleague writes too. Here that crosses by itself. Nobody's word may get
 * lost, and on a good line everything gets through, without a question about somebody else where nobody else was.
 *
 * CHANCE=<seed> plays others, CHANCE_RUNS=<n> more of them. What fails is printed with its steps: keep it in `known`.
 */
import fc from 'fast-check'
import { beforeAll, expect, test, vi } from 'vitest'
import { watch } from 'vue'
import type { Row } from '@/platform/types'
import type { Form } from '@/record/form/engine'
import type { Typed } from '@/record/form/laidOver'
import type { FormStore } from '@/record/form/store'

// ---- the server and the line to it
/** A call of an action fails: it or its answer is lost, or the phone closes the app, before or after it has arrived. */
interface Fault {
  call: number
  ends: 'request lost' | 'answer lost' | 'refused' | 'closed before' | 'closed after'
}
const world = vi.hoisted(() => ({
  rows: [] as Row[],
  /** It gives its own keys; otherwise it keeps a record under that of the phone. */
  ownKeys: false,
  keys: 0,
  fault: undefined as Fault | undefined,
  /** What happens while a call is under way. */
  during: undefined as { call: number; act(): Promise<void> } | undefined,
  calls: 0,
  isDown: false,
  /** A closed app hears nothing and writes nothing more. */
  isClosed: false,
}))
const call = vi.hoisted(
  () =>
    <A extends unknown[]>(act: (...a: A) => unknown, saves = false) =>
    async (...a: A): Promise<unknown> => {
      const at = world.calls++
      if (at === world.during?.call) {
        const { act } = world.during
        world.during = undefined
        await act()
      }
      const goes = at === world.fault?.call ? world.fault.ends : undefined
      if (goes === 'refused' && saves) return { Success: true, Result: { type: 0, message: 'no' } }
      if (goes === 'closed before') world.isClosed = true
      if (goes === 'request lost') world.isDown = true
      if (world.isClosed || world.isDown) return undefined
      const Result = structuredClone(act(...a) ?? null)
      if (goes === 'closed after') world.isClosed = true
      if (goes === 'answer lost') world.isDown = true
      return world.isClosed || world.isDown ? undefined : { Success: true, Result }
    },
)
const there = () => world.rows[0]
const by = (name: string, key: unknown) => world.rows.find((row) => row[name] === key)
const taken = (resultdata: unknown) => ({ type: 1, resultdata })
/** `name`: of the field with the server's key. */
function put(name: string, key: string, sent: Row) {
  const old = key ? by(name, key) : world.ownKeys ? undefined : by('GUID', sent.GUID)
  const given = old?.[name] ?? (name === 'GUID' && !world.ownKeys ? sent.GUID : `k${++world.keys}`)
  const row = { ...sent, [name]: given, ...(name === 'F_DCXMID' && { SJLY: '3', SJLYID: given }) }
  if (old) Object.assign(old, row)
  else world.rows.push(row)
  return taken(given)
}

vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined, removeItem: () => undefined })
vi.stubGlobal('reportError', () => undefined)
vi.mock('@/platform/db', async () => {
  const { ready, run, batch } = await (await import('@/platform/db.memory')).memoryDatabase()
  const closed = { ok: false, error: 'closed' } as const
  return {
    database: {
      ready,
      run: async (one: Parameters<typeof run>[0]) => (world.isClosed ? closed : run(one)),
      batch: async (all: Parameters<typeof batch>[0]) => (world.isClosed ? closed : batch(all)),
    },
  }
})
vi.mock('@/platform/files', () => ({ files: {} }))
vi.mock('@/common/script/session', () => ({
  session: {
    mode: 'online',
    isOpen: () => true,
    userId: () => '12',
    user: () => ({ RealName: '何敏' }),
    hazard: () => ({ token: 't' }),
  },
}))
vi.mock('@/common/script/user', () => ({
  user: {
    WorkProgressCount: call(() => ({})),
    GetDetail: call((_, key) => by('GUID', key)),
    GetEntityByTASKGUID: call(there),
    SaveEntityXC: call((key: string, _, record: Row) => put('GUID', key, record), true),
  },
}))
vi.mock('@/common/hazard/hazardFormApi', async (original) => ({
  ...(await original<object>()),
  hazardFormApi: {
    GetDZJson: call((_, __, key) => by('F_DCXMID', key)),
    SaveDCXMDataFormDC: call((_, key: string, record: Row) => put('F_DCXMID', key, record), true),
  },
}))
vi.mock('@/common/hazard/hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: { GetEntityByUNIFIEDCODE: call((_, code) => taken(by('UNIFIEDCODE', code))) },
}))

const { database } = await import('@/platform/db')
const { EXTRA, localRecords } = await import('@/common/script/db/localRecords')
const { creationOf, tableDefinitions } = await import('@/common/script/db/tableDefinitions')
const { createForm } = await import('@/record/form/engine')
const { text } = await import('@/record/form/table')
const { plan } = await import('@/hazard/offline/dataSet')
const { storeRow } = await import('@/hazard/offline/storeRow')
const { takeAlong } = await import('@/hazard/offline/takeAlong')
const { createUpload } = await import('@/hazard/offline/upload')
const { countWaiting } = await import('@/hazard/offline/waiting')
const { kindOf } = await import('@/hazard/kinds')
const { patrolStore } = await import('@/hazard/review/patrolStore')
const { openedByPage } = await import('@/hazard/survey/opening')
const { surveyStore } = await import('@/hazard/survey/store')

// ---- the record
interface Kind {
  table: string
  /** Its set in a download. */
  set: string
  key: string
  fields: string[]
  /** Finds it on the phone, and stands in it from the beginning. */
  of: [column: string, value: string]
  store(online: boolean, isNew: boolean): FormStore
  takeAlong?(record: Row): Promise<boolean>
}
const landslip = kindOf('滑坡')!
const CODE = '510181010001'
const rowsOf = (fields: string[]) => [{ title: '', rows: fields.map((field) => text(field, field)) }]
const source = () => ({ sjly: '3', sjlyid: String(there()?.F_DCXMID ?? ''), UNIFIEDCODE: CODE })
const survey: Kind = {
  table: landslip.localTable,
  set: landslip.name,
  key: 'F_DCXMID',
  // The phone has no column for the last one.
  fields: ['TEAM', 'SURVEYHEADER', 'WHXMS'],
  of: ['UNIFIEDCODE', CODE],
  store: (online, isNew) =>
    surveyStore(
      { kind: landslip, sections: rowsOf(survey.fields), checks: [] },
      openedByPage(isNew ? { PROJECTID: 'p' } : source(), online),
      online,
    ),
  takeAlong: (record) => takeAlong(landslip, record, source(), source()),
}
const patrol: Kind = {
  table: 'tbl_xc_record',
  set: '巡查记录表',
  key: 'GUID',
  fields: ['XCINFO', 'STAYQUESTION', 'NOTE'],
  of: ['TASKGUID', 't'],
  store: (online) =>
    patrolStore({ TASKGUID: 't', XCRECORDID: '', patrol: '', answer: '1', declareGuid: () => '' }, online),
}

// ---- what happens
type Place = 'phone' | 'server'
type Stays = 'mine' | 'theirs' | 'later'
type Write = { does: 'writes'; field: number; value: string }
type Step =
  | { does: 'opens'; at: Place }
  /** The network is gone, and the form that is open goes on on the phone. */
  | { does: 'goes on there' }
  | (Write & { at: Place; fault?: Fault })
  | { does: 'uploads'; stays: Stays; fault?: Fault; during?: { call: number; act: Write | { does: 'uploads' } } }
  | { does: 'downloads' }
  | { does: 'colleague writes'; field: number; value: string }

const does = <D extends Step['does'], M>(does: D, more: { [name in keyof M]: fc.Arbitrary<M[name]> }) =>
  fc.record({ does: fc.constant(does), ...more })
const maybe = <T>(what: fc.Arbitrary<T>) => fc.option(what, { nil: undefined })
const ends = (['request lost', 'answer lost', 'refused', 'closed before', 'closed after'] as const).slice()
const fault = maybe(fc.record({ call: fc.nat(6), ends: fc.constantFrom(...ends) }))
const at = fc.constantFrom('phone', 'phone', 'server')
const own = { field: fc.nat(2), value: fc.constantFrom('', 'a', 'b') }
const during = maybe(fc.record({ call: fc.nat(6), act: fc.oneof(does('writes', own), does('uploads', {})) }))
const stays = fc.constantFrom('mine', 'theirs', 'later')
const step = fc.oneof(
  { weight: 2, arbitrary: does('opens', { at }) },
  { weight: 1, arbitrary: does('goes on there', {}) },
  { weight: 6, arbitrary: does('writes', { at, ...own, fault }) },
  { weight: 5, arbitrary: does('uploads', { stays, fault, during }) },
  { weight: 1, arbitrary: does('downloads', {}) },
  { weight: 2, arbitrary: does('colleague writes', { field: fc.nat(2), value: fc.constantFrom('x', 'y') }) },
) as fc.Arbitrary<Step>

/** What may stand in a field. */
interface Word {
  /** As the server had it when nothing waited. */
  base: string
  /** He was told that it is saved, and it still waits on the phone. */
  his?: string
  /** He has not seen it yet. */
  theirs?: string
  /** Sent with a network, and never answered. */
  tried: string[]
  /** Somebody else has written here at some time. */
  shared?: true
}
const valueOf = (row: Row | undefined, field: string) => String(row?.[field] ?? '')

async function play(kind: Kind, ownKeys: boolean, isKnown: boolean, steps: readonly Step[]) {
  const { table, fields } = kind
  Object.assign(world, { rows: [], ownKeys, keys: 0, calls: 0 })
  Object.assign(world, { fault: undefined, during: undefined, isDown: false, isClosed: false })
  for (const one of [survey.table, patrol.table, 'tbl_hazardbasicinfo_history', 'local_extra', 'local_downloads'])
    await database.run({ sql: `delete from ${one}` })
  const begins = { [kind.of[0]]: kind.of[1] }
  const before = isKnown ? '1' : ''
  const words = Object.fromEntries(fields.map((field): [string, Word] => [field, { base: before, tried: [] }]))
  const nobody = (field: string) => `asked about ${field}, which nobody else has written`

  async function download() {
    for (const row of there() ? plan({ [kind.set]: [{ ...there() }] }) : []) {
      const end = await storeRow(async (_, loses) => !loses)(row)
      if (typeof end === 'object') await end.answer
    }
  }
  if (isKnown) {
    put(kind.key, '', { GUID: 'g', ...begins, ...Object.fromEntries(fields.map((field) => [field, before])) })
    await download()
  }

  // ---- his forms
  let form: { form: Form; at: Place; shown: Row } | undefined
  /** What was typed and not saved, as it lies on the phone. */
  let draft: { typed: string; isNew: boolean } | undefined
  function keep() {
    if (world.isClosed || !form) return
    const typed = form.form.typedSoFar()
    draft = typed && { typed: JSON.stringify(typed), isNew: !!form.form.opened.value.isNew }
  }
  async function open(at: Place): Promise<typeof form> {
    const local = await localRecords.find(table, ...kind.of)
    const isNew = draft?.isNew ?? !(local || there())
    // What waits on the phone is taken up there.
    const isHere = local && (at === 'phone' || (await countWaiting()) > 0)
    const place = isNew && !local ? at : isHere || !there() ? 'phone' : 'server'
    const made = createForm({ sections: rowsOf(fields), checks: [] }, kind.store(place === 'server', isNew))
    await made.load('g')
    if (world.fault && made.state.value !== 'ready') return undefined
    expect(made.state.value, 'it opens').toBe('ready')
    const shown = { ...made.record }
    for (const [field, { his, theirs, base, tried }] of Object.entries(words))
      if (place === 'phone' && local && theirs === undefined && !tried.length)
        expect(valueOf(shown, field), `${field} on the phone`).toBe(his ?? base)
    if (draft)
      await made.restore(JSON.parse(draft.typed) as Typed, async (clashes, mine) => {
        for (const field of clashes.flat()) expect(words[field]!.shared, nobody(field)).toBe(true)
        return Object.fromEntries(clashes.flat().map((field) => [field, mine[field]]))
      })
    return { form: made, at: place, shown }
  }
  async function write(at: Place, field: string, value: string): Promise<void> {
    form ??= await open(at)
    if (!form) return
    Object.assign(form.form.record, begins, { [field]: value })
    keep()
    await save(form)
  }
  async function save({ form: made, at, shown }: NonNullable<typeof form>): Promise<void> {
    const typed = Object.keys(made.changed()).filter((field) => fields.includes(field))
    const values = Object.fromEntries(fields.map((field) => [field, valueOf(made.record, field)]))
    const outcome = await made.save({ keep: async () => keep() })
    keep()
    if (!outcome.ok) {
      if (!world.fault) expect(outcome, 'on a good line it is saved').toMatchObject({ ok: true })
      if (at === 'server') for (const field of typed) words[field]!.tried.push(values[field]!)
      return
    }
    for (const field of typed) {
      const word = words[field]!
      const value = values[field]!
      if (at === 'server') {
        const now = valueOf(there(), field)
        // Somebody may have changed what had arrived unanswered.
        expect(word.tried.length ? [value, word.theirs] : [value], `${field} is called saved`).toContain(now)
        Object.assign(word, { base: now, his: undefined, theirs: undefined })
      } else {
        if (word.theirs === valueOf(shown, field)) word.theirs = undefined
        word.his = value
      }
      word.tried = []
    }
    form = draft = undefined
  }

  // ---- his uploads
  async function upload(stays: Stays) {
    const { now, run } = createUpload()
    const wrong: unknown[] = []
    function answer(question: NonNullable<typeof now.question>) {
      if ('yes' in question) throw new Error(question.text)
      if (stays === 'later') return question.answer(undefined)
      for (const { id } of question.choices)
        for (const [field, mine, theirs] of JSON.parse(id) as string[][]) {
          const word = words[field!]!
          expect(word.theirs, nobody(field!)).toBeDefined()
          // What he has written since he was not asked about.
          const his = word.his !== mine ? word.his : stays === 'mine' ? mine : theirs
          Object.assign(word, { his, theirs: undefined })
        }
      question.answer(question.choices.map(() => stays))
    }
    const end = watch(
      () => now.question,
      (question) => {
        try {
          if (question) answer(question)
        } catch (error) {
          wrong.push(error)
          if (question && 'yes' in question) question.answer(false)
          else question?.answer(undefined)
        }
      },
      { flush: 'sync' },
    )
    await run()
    end()
    if (wrong.length) throw wrong[0]
    return { state: now.state, troubles: now.troubles.map(({ reason }) => reason) }
  }
  const through = { state: 'done', troubles: [] }

  /** He acts on a line that fails as told; then it is back, and the app too. */
  async function act<T>(fault: Fault | undefined, run: () => Promise<T>): Promise<T> {
    Object.assign(world, { fault, calls: 0 })
    const outcome = await run()
    if (world.isClosed) form = undefined
    Object.assign(world, { fault: undefined, during: undefined, isDown: false, isClosed: false })
    return outcome
  }

  async function check() {
    expect(world.rows.length, 'it is there once').toBeLessThanOrEqual(1)
    if (!there() || (await countWaiting())) return
    for (const [field, word] of Object.entries(words)) {
      const { base, his, theirs, tried } = word
      const now = valueOf(there(), field)
      expect([his ?? theirs ?? base, theirs, ...tried], `${field}, when nothing waits any more`).toContain(now)
      Object.assign(word, { base: now, his: undefined, ...(now !== theirs && { theirs: undefined }) })
    }
  }

  for (const step of steps) {
    switch (step.does) {
      case 'opens':
        form = await open(step.at)
        break
      case 'goes on there': {
        if (form?.at !== 'server' || !kind.takeAlong) break
        const { opened, moveTo, record } = form.form
        const { isNew, record: came } = opened.value
        const seen = { ...record }
        if (!isNew) expect(await kind.takeAlong(came!), 'it goes along').toBe(true)
        expect(await moveTo(kind.store(false, !!isNew)), 'it goes on').toBe(true)
        const shown = { ...record }
        for (const field of fields)
          expect(valueOf(shown, field), `${field} where it goes on`).toBe(valueOf(seen, field))
        form = { ...form, at: 'phone', shown }
        break
      }
      case 'writes':
        await act(step.fault, () => write(step.at, fields[step.field]!, step.value))
        break
      case 'uploads': {
        const { stays, fault, during } = step
        let second: Promise<unknown> | undefined
        async function meanwhile(does: Write | { does: 'uploads' }) {
          if (does.does === 'uploads') second = upload(stays)
          // What is saved with a network has calls of its own.
          else if (form?.at !== 'server' && !draft && (await localRecords.find(table, ...kind.of)))
            await write('phone', fields[does.field]!, does.value)
          await new Promise((go) => setTimeout(go))
        }
        if (during) world.during = { call: during.call, act: () => meanwhile(during.act) }
        const end = await act(fault, async () => {
          const end = await upload(stays)
          await second
          return end
        })
        if (!fault && stays !== 'later') expect(end, 'on a good line everything gets through').toEqual(through)
        break
      }
      case 'downloads':
        if (!draft?.isNew) await download()
        break
      case 'colleague writes': {
        const field = fields[step.field]!
        if (!there() || valueOf(there(), field) === step.value) break
        there()![field] = step.value
        Object.assign(words[field]!, { theirs: step.value, shared: true })
      }
    }
    await check()
  }

  // ---- the network is back, and everything is taken up again
  if (draft) {
    form = await open('server')
    await save(form!)
  }
  expect(await upload('mine'), 'it gets through').toEqual(through)
  expect(await countWaiting(), 'nothing waits').toBe(0)
  await check()
}

beforeAll(async () => {
  for (const { name, DTO } of Object.values(tableDefinitions)) await database.run({ sql: creationOf(name, DTO, true) })
  await database.run({ sql: EXTRA })
  await countWaiting()
})

/** Whether the server gives its own keys, whether it had the record, and what happened. */
const known: [boolean, boolean, Step[]][] = [
  // A form that was opened before an upload does not take back what a colleague wrote.
  [
    false,
    true,
    [
      { does: 'writes', at: 'phone', field: 0, value: 'a' },
      { does: 'opens', at: 'phone' },
      { does: 'colleague writes', field: 1, value: 'x' },
      { does: 'uploads', stays: 'mine' },
      { does: 'writes', at: 'phone', field: 0, value: 'b' },
    ],
  ],
  // And it can be saved, though its record has another key by now.
  [
    true,
    false,
    [
      { does: 'writes', at: 'phone', field: 0, value: 'a' },
      { does: 'opens', at: 'phone' },
      { does: 'uploads', stays: 'mine' },
      { does: 'writes', at: 'phone', field: 0, value: 'b' },
    ],
  ],
  // A new record that had arrived unanswered keeps what others have written into it.
  [
    false,
    false,
    [
      { does: 'writes', at: 'server', field: 0, value: 'a', fault: { call: 0, ends: 'answer lost' } },
      { does: 'colleague writes', field: 1, value: 'x' },
      { does: 'writes', at: 'server', field: 0, value: 'b' },
    ],
  ],
  // What was in sight when the network went stays in sight.
  [
    false,
    true,
    [{ does: 'colleague writes', field: 0, value: 'x' }, { does: 'opens', at: 'server' }, { does: 'goes on there' }],
  ],
]
const seed = Number(process.env.CHANCE ?? 1)
const numRuns = Number(process.env.CHANCE_RUNS ?? 100)
test.each(Object.entries({ survey, patrol }))(
  'whatever crosses, a %s of the phone gets through with the words of everybody',
  async (_, kind) => {
    const steps = fc.array(step, { minLength: 2, maxLength: 8 })
    await fc.assert(
      fc.asyncProperty(fc.boolean(), fc.boolean(), steps, (ownKeys, isKnown, steps) =>
        play(kind, ownKeys, isKnown, steps),
      ),
      { seed, numRuns, examples: known },
    )
  },
  600_000,
)
