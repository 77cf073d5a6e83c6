/*
 * A patrol is a record, what it declares, and an approval: three things on the server, sent one after the other by people
 * who change their minds on a bad line. Here a person, a colleague at the same task and the levels of the approval act at
 * random on a small server; what belongs together must stay together.
 *
 * CHANCE=<seed> plays others, CHANCE_RUNS=<n> more of them. What fails is printed with its steps: keep it in `known`.
 */
import fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { handIn, handInRecord, refusedOnes, sendOwed } from '@/common/hazard/handIn'
import { CHANGED, isDeclared, UNCHANGED, WRITTEN_OFF } from '@/core/review'
import { CHANGE, patrolForm, WRITE_OFF } from '@/hazard/review/patrolForm'
import { againstFiling, patrolStore } from '@/hazard/review/patrolStore'
import type { Row } from '@/platform/types'
import { createForm, type Form, type Typed } from '@/record/form/engine'
import { text } from '@/record/form/table'
import type { DeclarationTable } from './declaration'
import { declarationStore } from './declarationStore'
import { file, type Part } from './filing'
import { noteFiled } from './noted'

const TASK = 't'
const POINT = { UNIFIEDCODE: 'p', DISASTERTYPE: '', DISASTERUNITNAME: '滑坡' }

// ---- the server and the line to it
/** A call of an action fails: it or its answer is lost, or the phone closes the app, before or after it has arrived. */
interface Fault {
  call: number
  ends: 'request lost' | 'answer lost' | 'refused' | 'closed before' | 'closed after'
}
const world = vi.hoisted(() => ({
  records: [] as Row[],
  declarations: [] as Row[],
  approvals: [] as Row[],
  isDone: false,
  ownKeys: false,
  keys: 0,
  fault: undefined as Fault | undefined,
  calls: 0,
  isDown: false,
  /** A closed app hears nothing and writes nothing more. */
  isClosed: false,
  kept: new Map<string, string>(),
}))
const call = vi.hoisted(
  () =>
    <A extends unknown[]>(act: (...a: A) => unknown, saves = false) =>
    async (...a: A): Promise<unknown> => {
      const goes = world.calls++ === world.fault?.call ? world.fault.ends : undefined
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
const by = (rows: Row[], GUID: unknown) => rows.find((row) => row.GUID === GUID)
const ofTask = () => world.records.find(({ TASKGUID }) => TASKGUID === TASK)
const approvalOf = (declaration: unknown) => world.approvals.findLast(({ of }) => of === declaration)
const holds = (declaration: unknown) => ['3', '1', '7'].includes(approvalOf(declaration)?.status)

function put(rows: Row[], key: string, sent: Row): string {
  const there = by(rows, key || sent.GUID)
  const GUID = there?.GUID ?? ((!world.ownKeys && sent.GUID) || `k${++world.keys}`)
  if (there) Object.assign(there, sent, { GUID })
  else rows.push({ ...sent, GUID })
  return GUID
}
function saveRecord(key: string, sent: Row): string {
  expect(holds(by(world.records, key || sent.GUID)?.DECLAREGUID), 'a record under approval is changed').toBe(false)
  const { XCPEOPLE = sent.XCPEOPLE, DECLAREGUID } = by(world.records, key || sent.GUID) ?? {}
  expect(sent.XCPEOPLE, "a colleague's record is not taken for one's own").toBe(XCPEOPLE)
  // Whoever declares something else has still to hand it in.
  const anew = sent.DECLAREGUID !== DECLAREGUID && { ISSUBMIT: '0' }
  const GUID = put(world.records, key, structuredClone({ ...sent, ...anew }))
  expect(world.records, 'a task has one record').toHaveLength(1)
  world.isDone = String(sent.ISYHDCHANGE) === UNCHANGED || by(world.records, GUID)!.ISSUBMIT === '1'
  return GUID
}
function saveDeclaration(key: string, sent: Row): string {
  expect(holds(key || sent.GUID), 'a declaration under approval is changed').toBe(false)
  return put(world.declarations, key, { AUDITSTATUS: '0', ...structuredClone(sent) })
}
const fits = ({ ISYHDCHANGE, DECLAREGUID }: Row) =>
  by(world.declarations, DECLAREGUID)?.STATETYPE === { [CHANGED]: 'U', [WRITTEN_OFF]: 'D' }[String(ISYHDCHANGE)]
function submit(key: string) {
  const record = by(world.records, key)!
  expect(fits(record), 'it declares what the patrol says').toBe(true)
  record.ISSUBMIT = '1'
  world.isDone = true
}
function commit(key: string) {
  expect(holds(key), 'a declaration is under approval twice').toBe(false)
  const record = world.records.find(({ DECLAREGUID }) => DECLAREGUID === key)
  const declared = by(world.declarations, key)!
  expect(record, 'what goes to its approval belongs to a patrol').toMatchObject({ ISSUBMIT: '1' })
  declared.AUDITSTATUS = '3'
  world.approvals.push({ of: key, status: '3', decisions: 0 })
}
function decide(passes: boolean) {
  const item = world.approvals.at(-1)
  if (item?.status !== '3') return
  const declared = by(world.declarations, item.of)!
  item.decisions++
  item.status = declared.AUDITSTATUS = passes ? { U: '1', D: '7' }[String(declared.STATETYPE)] : '2'
  if (passes) return
  world.isDone = false
  for (const record of world.records) if (record.DECLAREGUID === item.of) record.ISSUBMIT = '0'
}

const taken = (resultdata: unknown) => ({ type: 1, resultdata })
vi.mock('@/common/script/user', () => ({
  user: {
    GetDetail: call((_, key) => by(world.records, key)),
    GetEntityByTASKGUID: call(() => ofTask()),
    getTaskDataSet: call(() => ({ 任务下达: world.isDone ? [] : [{ STATUS: '待巡查' }] })),
    SaveEntityXC: call((key: string, _, record: Row) => taken(saveRecord(key, record)), true),
  },
}))
vi.mock('@/common/hazard/hazardApi', () => ({
  hazardApi: {
    getBuzinesGuid: call((_, { SJLYID }: Row) => ({ type: approvalOf(SJLYID) ? 1 : 0 })),
    GetFlowList: call((query: string) => ({
      rows: Array(approvalOf(JSON.parse(query).BUSINESSID)?.decisions ?? 0).fill({}),
    })),
  },
}))
vi.mock('@/common/hazard/screenApi', () => ({
  screenApi: {
    GetFormData: call((_, key) => by(world.declarations, key)),
    // Some other approval has the point.
    GetYHDFormJson: call(() => ({ UNIFIEDCODE: 'p', AUDITSTATUS: '3' })),
    SaveByXPC: call((_, declaration: Row, key: string) => taken(saveDeclaration(key, declaration)), true),
    SubmitEntity: call((_, key: string) => taken(submit(key)), true),
    CommitSH: call((_, key: string) => taken(commit(key)), true),
  },
}))
vi.mock('@/common/script/session', () => ({
  session: {
    mode: 'online',
    isOpen: () => true,
    userId: () => 'me',
    user: () => ({ RealName: '陈志强' }),
    hazard: () => ({ token: 'x' }),
  },
}))
vi.mock('@/platform/kept', () => ({
  kept: {
    get: async (key: string) => JSON.parse(world.kept.get(key) ?? 'null') ?? undefined,
    set: async (key: string, value: unknown) => !world.isClosed && !!world.kept.set(key, JSON.stringify(value)),
    remove: async (key: string) => !world.isClosed && world.kept.delete(key),
    keys: async (prefix: string) => [...world.kept.keys()].filter((key) => key.startsWith(prefix)),
  },
}))
vi.mock('@/platform/messages', () => ({ messages: { toast: () => undefined } }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { mapCenter: ['1', '2'] } }))

// ---- what happens
type Step =
  | { does: 'finds'; what: string }
  | { does: 'answers'; answer: string }
  | { does: 'declares'; homes: string }
  | { does: 'files'; submits: boolean; fault?: Fault }
  | { does: 'submits from the list'; fault?: Fault }
  /** `knows`: the list of tasks is read anew. */
  | { does: 'opens again'; knows: boolean; restores: boolean }
  | { does: 'time passes' }
  | { does: 'colleague files'; answer: string }
  | { does: 'colleague notes'; what: string }
  | { does: 'colleague submits' }
  | { does: 'a level decides'; passes: boolean }

const answer = fc.constantFrom(UNCHANGED, CHANGED, CHANGED, WRITTEN_OFF)
const fault = fc.option(
  fc.record({
    call: fc.nat(11),
    ends: fc.constantFrom(...(['request lost', 'answer lost', 'refused', 'closed before', 'closed after'] as const)),
  }),
  { nil: undefined },
)
const does = <D extends Step['does'], M>(does: D, more: { [name in keyof M]: fc.Arbitrary<M[name]> }) =>
  fc.record({ does: fc.constant(does), ...more })
const step = fc.oneof(
  { weight: 2, arbitrary: does('finds', { what: fc.constantFrom('a', 'b') }) },
  { weight: 3, arbitrary: does('answers', { answer }) },
  { weight: 2, arbitrary: does('declares', { homes: fc.constantFrom('1', '2') }) },
  { weight: 6, arbitrary: does('files', { submits: fc.boolean(), fault }) },
  { weight: 1, arbitrary: does('submits from the list', { fault }) },
  { weight: 2, arbitrary: does('opens again', { knows: fc.boolean(), restores: fc.boolean() }) },
  { weight: 1, arbitrary: does('time passes', {}) },
  { weight: 1, arbitrary: does('colleague files', { answer }) },
  { weight: 1, arbitrary: does('colleague notes', { what: fc.constantFrom('x', 'y') }) },
  { weight: 1, arbitrary: does('colleague submits', {}) },
  { weight: 2, arbitrary: does('a level decides', { passes: fc.boolean() }) },
) as fc.Arbitrary<Step>

// ---- the page, as it puts its forms together
const FORMS: Record<string, DeclarationTable> = {
  [CHANGE]: { declares: 'U', sections: [{ title: '', rows: [text('户', 'WXHS')] }], checks: [] },
  [WRITE_OFF]: { declares: 'D', sections: [{ title: '', rows: [text('户', 'WXHS')] }], checks: [] },
}
const pickOf = (row: Row, fields: string[]): Row => Object.fromEntries(fields.map((field) => [field, row[field]]))
const tabOf = (answer: unknown) => (String(answer) === WRITTEN_OFF ? WRITE_OFF : CHANGE)

async function play(ownKeys: boolean, steps: readonly Step[]) {
  vi.clearAllTimers()
  Object.assign(world, { records: [], declarations: [], approvals: [], kept: new Map() })
  Object.assign(world, { isDone: false, ownKeys, keys: 0, fault: undefined, isDown: false, isClosed: false })
  let now = Date.parse('2026-03-16T08:00:00+08:00')

  /** What was typed into each form and not saved, as it lies on the phone. */
  let drafts: Record<string, string> = {}
  const keep = (name: string, typed?: Typed) => void (world.isClosed || (drafts[name] = JSON.stringify(typed ?? null)))
  const kept = (name: string): Typed | undefined => JSON.parse(drafts[name] ?? 'null') ?? undefined
  /** What he has typed since everything was saved, or given up. */
  let hand: Record<string, Row> = {}
  /** What the colleague wrote last, while nobody else did. */
  let noted = ''

  async function open(knows: boolean, restores = true) {
    if (!restores) [drafts, hand] = [{}, {}]
    const there = knows ? ofTask() : undefined
    // Such a task can only be looked at.
    if (knows && world.isDone) return undefined
    const note = noteFiled(TASK, structuredClone(there ?? {}), async (form, typed) =>
      keep(form, { fields: { ...typed, ...kept(form)?.fields } }),
    )
    await note.resume()
    const { filed } = note
    async function takeUp(name: string, form: Form): Promise<Form> {
      const draft = form.locked() ? undefined : kept(name)
      // His words stand where a colleague has others.
      if (draft) await form.restore(draft, async (clashes, mine) => pickOf(mine, clashes.flat()))
      return form
    }
    const keys = { TASKGUID: TASK, XCRECORDID: filed.XC_RECORDGUID, draft: '', answer: UNCHANGED }
    const record = createForm(patrolForm, patrolStore({ ...keys, declareGuid: note.declaredAs }, true))
    await record.load(`r${now}`)
    if (record.state.value !== 'ready') return undefined
    await note.hear(record.opened.value.record!)
    const [DECLAREID, was] = [filed.DECLAREGUID, filed.by]
    await takeUp('record', record)

    const forms: Record<string, Form> = {}
    async function declaration(): Promise<Form> {
      const tab = tabOf(record.record.ISYHDCHANGE)
      if (forms[tab]) return forms[tab]
      const form = createForm(
        FORMS[tab]!,
        declarationStore(
          FORMS[tab]!,
          { ...POINT, DECLAREID, otherwise: !!was && was !== tab },
          '',
          () => filed.DECLAREGUID,
          (DECLAREGUID, ZhdGuid) => note.reached({ DECLAREGUID, ZhdGuid, by: tab }),
        ),
      )
      await form.load(`d${now}`)
      return (forms[tab] = await takeUp(tab, form))
    }
    const saved = new Set<Form>()
    const partOf = (name: string, form: Form): Part & { changed(): Row } => ({
      changed: form.changed,
      isSaved: () => saved.has(form) && !Object.keys(form.changed()).length,
      async Savedata(way) {
        const outcome = await form.save({ way, keep: async () => keep(name, form.typedSoFar()) })
        if (outcome.ok) saved.add(form)
        keep(name, form.typedSoFar())
        return outcome
      },
    })
    return {
      record,
      declaration,
      async file(submits: boolean) {
        const answer = String(record.record.ISYHDCHANGE)
        const tab = tabOf(answer)
        const declares = answer !== UNCHANGED
        const outcome = await file({
          answer,
          submits,
          filed,
          reached: (now) => note.reached(now.DECLAREGUID ? { ...now, by: tab } : now),
          record: { ...partOf('record', record), against: () => againstFiling(record) },
          declaration: declares ? note.asLast(partOf(tab, await declaration()), tab) : undefined,
        })
        if (outcome.ok) {
          await note.over()
          if (!world.isClosed) drafts = {}
        }
        return outcome
      },
    }
  }

  let page: Awaited<ReturnType<typeof open>>
  /** The person acts on a line that fails as told; then it is back, and the app too. */
  async function act<T>(fault: Fault | undefined, run: () => Promise<T>): Promise<T | undefined> {
    Object.assign(world, { fault, calls: 0 })
    const outcome = await run()
    await sendOwed()
    const { isClosed } = world
    Object.assign(world, { fault: undefined, isDown: false, isClosed: false })
    if (isClosed) page = undefined
    return isClosed ? undefined : outcome
  }

  async function files(submits: boolean, fault?: Fault) {
    if (!page || page.record.locked()) return undefined
    const { record } = page.record
    const typed = { XCINFO: record.XCINFO, answer: String(record.ISYHDCHANGE) }
    const declares = isDeclared(typed.answer)
    const homes = declares ? (await page.declaration()).record.WXHS : ''
    const declared = world.declarations.length
    const outcome = await act(fault, () => page!.file(submits))
    if (outcome?.ok) {
      page = undefined
      hand = {}
      const there = ofTask()!
      expect(there, 'what is called saved is there').toMatchObject({ XCINFO: typed.XCINFO })
      expect(String(there.ISYHDCHANGE), 'what is called saved is there').toBe(typed.answer)
      if (declares)
        expect(by(world.declarations, there.DECLAREGUID), 'and what it declares').toMatchObject({ WXHS: homes })
      if (declares && submits && !outcome.left) expect(holds(there.DECLAREGUID), 'it is handed in').toBe(true)
    } else if (outcome && 'overtaken' in outcome) {
      expect(world.declarations, 'nothing was declared in vain').toHaveLength(declared)
      expect(outcome.message, 'he knows his own record').not.toContain('陈志强')
      page = await open(false)
    }
    return outcome
  }

  page = await open(true)
  for (const step of steps) {
    vi.setSystemTime((now += 1000))
    const there = ofTask()
    const type = async (name: string, form: Form | undefined, fields: Row) => {
      if (!form || form.locked()) return
      Object.assign(form.record, fields)
      // What a new record says by itself is nobody's word, also when he has come back to it.
      const { first = {}, fields: typed = {} } = form.typedSoFar() ?? {}
      const own = Object.entries(typed).filter(([field, value]) => value !== first[field])
      hand[name] = form.opened.value.isNew ? Object.fromEntries(own) : { ...hand[name], ...fields }
      keep(name, form.typedSoFar())
    }
    switch (step.does) {
      case 'finds':
        await type('record', page?.record, { XCINFO: step.what })
        break
      case 'answers':
        await type('record', page?.record, { ISYHDCHANGE: step.answer })
        break
      case 'declares':
        if (isDeclared(page?.record.record.ISYHDCHANGE))
          await type(tabOf(page!.record.record.ISYHDCHANGE), await page!.declaration(), { WXHS: step.homes })
        break
      case 'files':
        page ??= await open(true)
        await files(step.submits, step.fault)
        break
      case 'submits from the list':
        // Which may have been read before.
        if (there) await act(step.fault, () => handInRecord(there.GUID))
        break
      case 'opens again':
        page = await open(step.knows, step.restores)
        break
      case 'time passes':
        await act(undefined, async () => undefined)
        break
      case 'colleague files': {
        if (there) break
        const declared = isDeclared(step.answer) && {
          DECLAREGUID: saveDeclaration('', { WXHS: '9', STATETYPE: FORMS[tabOf(step.answer)]!.declares }),
        }
        saveRecord('', { TASKGUID: TASK, XCPEOPLE: '唐敏', XCINFO: 'c', ISYHDCHANGE: step.answer, ...declared })
        break
      }
      case 'colleague notes':
        if (!there || holds(there.DECLAREGUID)) break
        there.NOTE = noted = step.what
        break
      case 'colleague submits':
        if (!there?.DECLAREGUID || !fits(there) || holds(there.DECLAREGUID)) break
        submit(there.GUID)
        commit(there.DECLAREGUID)
        break
      case 'a level decides':
        decide(step.passes)
    }
  }

  // ---- the network is back, and everything is taken up again
  await act(undefined, async () => {
    for (const { record, declaration } of await refusedOnes()) await handIn(record, declaration)
  })
  page = await open(false)
  expect(page, 'it opens').toBeTruthy()
  if (!page!.record.locked()) {
    expect(page!.record.record, 'what was typed is back').toMatchObject(hand.record ?? {})
    const { ISYHDCHANGE } = page!.record.record
    if (isDeclared(ISYHDCHANGE))
      expect((await page!.declaration()).record, 'and what was declared').toMatchObject(hand[tabOf(ISYHDCHANGE)] ?? {})
  }
  const wanted = page!.record.record.XCINFO
  let outcome = await files(false)
  if (page) outcome = await files(false)
  if (outcome) expect(outcome, 'it can be saved').toMatchObject({ ok: true })
  if (outcome) expect(ofTask()!.XCINFO).toBe(wanted)
  if (noted) expect(ofTask()!.NOTE, "a colleague's note stays").toBe(noted)
  const { ISSUBMIT, DECLAREGUID, ISYHDCHANGE } = ofTask() ?? {}
  if (ISSUBMIT === '1' && isDeclared(ISYHDCHANGE))
    expect(approvalOf(DECLAREGUID), 'what is handed in is decided').toBeTruthy()
}

beforeAll(() => void vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] }))
afterAll(() => void vi.useRealTimers())

const known: [ownKeys: boolean, steps: Step[]][] = [
  // Another kind of declaration is in, the record that says so isn't, and the list hands the patrol in.
  [
    false,
    [
      { does: 'answers', answer: CHANGED },
      { does: 'files', submits: false },
      { does: 'opens again', knows: false, restores: false },
      { does: 'answers', answer: WRITTEN_OFF },
      { does: 'files', submits: false, fault: { call: 3, ends: 'answer lost' } },
      { does: 'submits from the list' },
    ],
  ],
  // What had been declared before a colleague filed the task is offered on his declaration.
  [
    false,
    [
      { does: 'answers', answer: CHANGED },
      { does: 'declares', homes: '1' },
      { does: 'files', submits: false, fault: { call: 3, ends: 'request lost' } },
      { does: 'colleague files', answer: CHANGED },
    ],
  ],
  // An answer was taken back to what the form had said by itself, and a colleague has another one.
  [
    false,
    [
      { does: 'answers', answer: WRITTEN_OFF },
      { does: 'files', submits: false, fault: { call: 2, ends: 'closed before' } },
      { does: 'files', submits: false, fault: { call: 0, ends: 'request lost' } },
      { does: 'colleague files', answer: CHANGED },
      { does: 'finds', what: 'a' },
      { does: 'answers', answer: UNCHANGED },
    ],
  ],
  // A record that had arrived unanswered keeps what others have written into it.
  [
    true,
    [
      { does: 'files', submits: false, fault: { call: 1, ends: 'answer lost' } },
      { does: 'colleague notes', what: 'x' },
      { does: 'finds', what: 'a' },
      { does: 'files', submits: false },
    ],
  ],
]
const seed = Number(process.env.CHANCE ?? 1)
const numRuns = Number(process.env.CHANCE_RUNS ?? 1500)
test('whatever crosses, a patrol, what it declares and its approval belong together', async () => {
  const steps = fc.array(step, { minLength: 2, maxLength: 10 })
  await fc.assert(
    fc.asyncProperty(fc.boolean(), steps, (ownKeys, steps) => play(ownKeys, steps)),
    { seed, numRuns, examples: known },
  )
}, 60_000)
