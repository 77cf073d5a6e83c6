/*
 * A patrol is a record, what it declares, a survey and an approval: four things on the server, sent one after the other
 * by people who change their minds on a bad line. Here a person, a colleague at the same task and the levels of the
 * approval act at random on a small server. What belongs together must stay together, and whoever did nothing wrong gets
 * his work through: on a good line a save ends well at the first tap.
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
import { kindOf } from '@/hazard/kinds'
import { openedByHost } from '@/hazard/survey/opening'
import { surveyStore } from '@/hazard/survey/store'
import { PLACES } from '@/hazard/survey/place'
import type { SurveyTable } from '@/hazard/survey/table'
import { createForm, type Form } from '@/record/form/engine'
import type { Typed } from '@/record/form/laidOver'
import { sideBySide, type FormStore } from '@/record/form/store'
import { text, type FormTable } from '@/record/form/table'
import { bgScreen, hxScreen, type DeclarationTable } from './declaration'
import { declarationStore } from './declarationStore'
import { file, type Part } from './filing'
import { noteFiled } from './noted'

const TASK = 't'
const CODE = 'p'
const NAME = '滑坡'

// ---- the server and the line to it
/** A call of an action fails: it or its answer is lost, or the phone closes the app, before or after it has arrived. */
interface Fault {
  call: number
  ends: 'request lost' | 'answer lost' | 'refused' | 'closed before' | 'closed after'
}
const world = vi.hoisted(() => ({
  /** Nobody has known the point. */
  isNew: false,
  records: [] as Row[],
  declarations: [] as Row[],
  surveys: [] as Row[],
  approvals: [] as Row[],
  isDone: false,
  ownKeys: false,
  keys: 0,
  fault: undefined as Fault | undefined,
  calls: 0,
  /** The fault was felt. */
  struck: false,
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
      if (goes && (goes !== 'refused' || saves)) world.struck = true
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
  const now = by(world.records, GUID)!
  expect(now.TASKGUID, 'it stays with its task').toBe(TASK)
  if (world.isNew) expect(now.DECLAREGUID, 'nobody would know the point').toBeTruthy()
  world.isDone = (String(sent.ISYHDCHANGE) === UNCHANGED && !world.isNew) || now.ISSUBMIT === '1'
  return GUID
}
function saveDeclaration(key: string, sent: Row): string {
  expect(holds(key || sent.GUID), 'a declaration under approval is changed').toBe(false)
  const GUID = put(world.declarations, key, { AUDITSTATUS: '0', ...structuredClone(sent) })
  if (!surveyOf(GUID)) put(world.surveys, '', { SJLYID: GUID, UNIFIEDCODE: CODE, VILLAGE: '' })
  return GUID
}
const surveyOf = (declaration: unknown) => world.surveys.find(({ SJLYID }) => SJLYID === declaration)
function saveSurvey(key: string, sent: Row): string {
  expect(holds(sent.SJLYID), 'a survey under approval is changed').toBe(false)
  const GUID = put(world.surveys, key, structuredClone(sent))
  expect(
    world.surveys.filter(({ SJLYID }) => SJLYID === sent.SJLYID),
    'a declaration has one survey',
  ).toHaveLength(1)
  return GUID
}
const fits = ({ ISYHDCHANGE, DECLAREGUID }: Row) =>
  world.isNew ||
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
  item.status = declared.AUDITSTATUS = passes ? (declared.STATETYPE === 'D' ? '7' : '1') : '2'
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
vi.mock('@/common/hazard/hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: {
    GetEntityByUNIFIEDCODE: call(() => ({ resultdata: world.isNew ? null : { UNIFIEDCODE: CODE } })),
  },
}))
vi.mock('@/hazard/kinds', () => {
  const api = { GetST: call(() => ({ GUID: 'base', UNIFIEDCODE: CODE, VILLAGE: '' })) }
  return { hazardKinds: [], kindOf: (name: string) => ({ name, tableCode: 'LANDSLIP', localTable: '', api }) }
})
vi.mock('@/common/hazard/hazardFormApi', () => ({
  hazardFormApi: {
    GetFormJson: call((_, _kind, declaration) => ({ resultdata: surveyOf(declaration) })),
    SaveQuickDataFormDC: call((_, key: string, survey: Row) => taken(saveSurvey(key, survey)), true),
  },
}))
vi.mock('@/common/hazard/screenApi', () => ({
  screenApi: {
    getTaskList: call(() => {
      const rows = world.records.map(({ GUID, DECLAREGUID }) => ({
        ...{ GUID: TASK, UNIFIEDCODE: CODE, DISASTERNAME: NAME },
        ...{ XCRECORDGUID: GUID, DECLAREGUID },
      }))
      return { rows, records: rows.length }
    }),
    SaveEntity_XZ: call((_, { XCRecordDto, DeclareDto }: Row) => {
      const DECLAREGUID = saveDeclaration('', DeclareDto)
      return taken({ DECLAREGUID, XC_RECORDGUID: saveRecord('', { ...XCRecordDto, TASKGUID: TASK, DECLAREGUID }) })
    }, true),
    GetFormData: call((_, key) => by(world.declarations, key)),
    // Some other approval has the point.
    GetYHDFormJson: call(() => ({ UNIFIEDCODE: 'p', AUDITSTATUS: '3' })),
    SaveByXPC: call((_, declaration: Row, key: string) => {
      const GUID = saveDeclaration(key, declaration)
      return { ...taken(GUID), otherinfo: surveyOf(GUID)!.GUID }
    }, true),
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
vi.mock('@/common/hazard/newCode', () => ({ withRanges: (_from: string, _to: string, save: () => unknown) => save() }))
vi.mock('@/platform/messages', () => ({ messages: { toast: () => undefined } }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { mapCenter: ['1', '2'] } }))

// ---- what happens
type Where = 'record' | 'answer' | 'declaration' | 'survey'
type Step =
  | { does: 'says'; where: Where; what: string }
  /** `then`: where it fails, he corrects one form, or takes his answer back, and taps again. */
  | { does: 'files'; submits: boolean; fault?: Fault; then: Where | 'nothing' }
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
const where = fc.constantFrom('record', 'declaration', 'survey')
const then = fc.constantFrom<Where | 'nothing'>('record', 'answer', 'declaration', 'survey', 'nothing')
const does = <D extends Step['does'], M>(does: D, more: { [name in keyof M]: fc.Arbitrary<M[name]> }) =>
  fc.record({ does: fc.constant(does), ...more })
const step = fc.oneof(
  { weight: 3, arbitrary: does('says', { where: fc.constant('answer'), what: answer }) },
  { weight: 6, arbitrary: does('says', { where, what: fc.constantFrom('1', '2') }) },
  { weight: 6, arbitrary: does('files', { submits: fc.boolean(), fault, then }) },
  { weight: 1, arbitrary: does('submits from the list', { fault }) },
  { weight: 2, arbitrary: does('opens again', { knows: fc.boolean(), restores: fc.boolean() }) },
  { weight: 1, arbitrary: does('time passes', {}) },
  { weight: 1, arbitrary: does('colleague files', { answer }) },
  { weight: 1, arbitrary: does('colleague notes', { what: fc.constantFrom('x', 'y') }) },
  { weight: 1, arbitrary: does('colleague submits', {}) },
  { weight: 2, arbitrary: does('a level decides', { passes: fc.boolean() }) },
) as fc.Arbitrary<Step>

// ---- the page, as it puts its forms together
const FORMS: Record<string, DeclarationTable> = { [CHANGE]: bgScreen, [WRITE_OFF]: hxScreen }
const SURVEY: SurveyTable = {
  kind: kindOf(NAME)!,
  sections: [{ title: '', rows: [text('村', 'VILLAGE')] }],
  checks: [],
  together: PLACES,
}
function degreesAt(second: string): Row {
  const [orzLongitude, orzLatitude] = [103, 31].map((degree) => ({ degree, minute: 0, second: Number(second) }))
  return sideBySide({ orzLongitude, orzLatitude })
}
const pickOf = (row: Row, fields: string[]): Row => Object.fromEntries(fields.map((field) => [field, row[field]]))
const tabOf = (answer: unknown) => (String(answer) === WRITTEN_OFF ? WRITE_OFF : CHANGE)

async function play(isNew: boolean, ownKeys: boolean, steps: readonly Step[]) {
  vi.clearAllTimers()
  Object.assign(world, { isNew, records: [], declarations: [], surveys: [], approvals: [], kept: new Map() })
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
  /** A colleague has written into this patrol. */
  let isShared = false
  /** The point is being added: its task is not known yet. */
  let adds = isNew

  async function open(knows: boolean, restores = true) {
    // Without his draft he would add another point.
    if (!restores && !adds) [drafts, hand] = [{}, {}]
    const there = (knows || isNew) && !adds ? ofTask() : undefined
    // Such a task can only be looked at.
    if (there && world.isDone) return undefined
    const note = noteFiled(adds ? 'new' : TASK, structuredClone(there ?? {}), async (form, typed) =>
      keep(form, { fields: { ...typed, ...kept(form)?.fields } }),
    )
    await note.resume()
    const { filed } = note
    async function takeUp(name: string, form: Form): Promise<Form> {
      const draft = form.locked() ? undefined : kept(name)
      const choose = async (clashes: string[][], mine: Row) => {
        expect(isShared, `nobody else has written ${clashes}`).toBe(true)
        // His words stand where a colleague has others.
        return pickOf(mine, clashes.flat())
      }
      if (draft) await form.restore(draft, choose)
      return form
    }
    const ofRecord = { TASKGUID: adds ? '' : TASK, XCRECORDID: filed.XC_RECORDGUID, patrol: '' }
    const recordStore = patrolStore({ ...ofRecord, answer: adds ? '0' : UNCHANGED, declareGuid: note.declaredAs }, true)
    const record = createForm(patrolForm, recordStore)
    await record.load(`r${now}`)
    if (record.state.value !== 'ready') return undefined
    await note.hear(record.opened.value.record!)
    const DECLAREID = filed.DECLAREGUID
    await takeUp('record', record)

    const stores = new Map<Form, FormStore>([[record, recordStore]])
    const forms: Record<string, Form> = {}
    async function formOf(name: string, make: () => [FormTable, FormStore]): Promise<Form> {
      if (forms[name]) return forms[name]
      const [table, store] = make()
      const form = createForm(table, store)
      stores.set(form, store)
      await form.load(`${name}${now}`)
      if (adds && form.opened.value.isNew)
        Object.assign(
          form.record,
          { UNIFIEDCODE: CODE, DISASTERUNITNAME: NAME, DISASTERTYPE: NAME, COUNTY: '510181', LOCATION: 'x' },
          name !== 'survey' && degreesAt('0'),
        )
      return (forms[name] = await takeUp(name, form))
    }
    const point = { UNIFIEDCODE: adds ? '' : CODE, DISASTERTYPE: NAME, DISASTERUNITNAME: adds ? '' : NAME }
    const declaration = async () => {
      const tab = tabOf(record.record.ISYHDCHANGE)
      const reached = (DECLAREGUID: string, ZhdGuid: string) => note.reached({ DECLAREGUID, ZhdGuid, by: tab })
      const of = { ...point, DECLAREID }
      const form = await formOf(tab, () => [
        FORMS[tab]!,
        declarationStore(FORMS[tab]!, of, '', () => filed.DECLAREGUID, reached),
      ])
      // The form hears the answer.
      if (record.record.ISYHDCHANGE === CHANGED && !form.locked()) form.record.STATETYPE = FORMS[tab]!.declares
      return form
    }
    const survey = () =>
      formOf('survey', () => {
        const host = { ...point, origin: 'st', DECLAREID: filed.DECLAREGUID }
        const keys = () => ({ ...host, ZhdGuid: filed.ZhdGuid, DECLAREID: filed.DECLAREGUID })
        return [SURVEY, surveyStore(SURVEY, openedByHost(host, true), true, keys)]
      })

    const saved = new Set<Form>()
    const partOf = (name: string, form: Form): Part & { changed(): Row } => ({
      changed: form.changed,
      isSaved: () => saved.has(form) && !Object.keys(form.changed()).length,
      async Savedata(way) {
        const store = stores.get(form)!
        const outcome = await form.save({
          way: way?.(store) ?? store,
          keep: async () => keep(name, form.typedSoFar()),
        })
        if (outcome.ok) saved.add(form)
        keep(name, form.typedSoFar())
        return outcome
      },
    })
    const declares = () => isNew || String(record.record.ISYHDCHANGE) !== UNCHANGED
    return {
      record,
      declares,
      surveys: () => declares() && tabOf(record.record.ISYHDCHANGE) === CHANGE,
      declaration,
      survey,
      async file(submits: boolean) {
        const tab = tabOf(record.record.ISYHDCHANGE)
        const outcome = await file({
          submits: submits && declares(),
          filed,
          reached: (now) => note.reached(now.DECLAREGUID ? { ...now, by: tab } : now),
          record: { ...partOf('record', record), against: () => againstFiling(record) },
          declaration: declares() ? note.asLast(partOf(tab, await declaration()), tab) : undefined,
          survey: this.surveys() ? partOf('survey', await survey()) : undefined,
          application: adds ? { PROJECTGUID: 'g' } : undefined,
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
    Object.assign(world, { fault, calls: 0, struck: false })
    const outcome = await run()
    const { struck, isClosed } = world
    await sendOwed()
    if (world.isClosed) page = undefined
    Object.assign(world, { fault: undefined, isDown: false, isClosed: false, struck })
    // Whoever has heard how it ended knows it.
    return isClosed ? undefined : outcome
  }

  async function files(submits: boolean, fault?: Fault) {
    if (!page || page.record.locked()) return undefined
    const { record } = page.record
    const typed = { XCINFO: record.XCINFO, answer: String(record.ISYHDCHANGE) }
    const declares = page.declares()
    // What cannot be read cannot be filled in.
    const forms = [declares && (await page.declaration()), page.surveys() && (await page.survey())]
    if (forms.some((form) => form && form.state.value !== 'ready')) return undefined
    const [homes, village] = forms.map((form) => form && (form.record.WXHS ?? form.record.VILLAGE))
    const declared = world.declarations.length
    const outcome = await act(fault, () => page!.file(submits))
    const there = ofTask()
    if (outcome?.ok) {
      page = undefined
      hand = {}
      adds = false
      expect(there, 'what is called saved is there').toMatchObject({ XCINFO: typed.XCINFO })
      expect(String(there!.ISYHDCHANGE), 'what is called saved is there').toBe(typed.answer)
      const { DECLAREGUID } = there!
      if (declares) expect(by(world.declarations, DECLAREGUID)?.WXHS, 'and what it declares').toBe(homes)
      if (village) expect(surveyOf(DECLAREGUID)?.VILLAGE, 'and the survey').toBe(village)
      if (declares && submits && !outcome.left) expect(holds(DECLAREGUID), 'it is handed in').toBe(true)
    } else if (outcome && 'overtaken' in outcome) {
      expect(world.declarations, 'nothing was declared in vain').toHaveLength(declared)
      expect(outcome.message, 'he knows his own record').not.toContain('陈志强')
      const isHeld = holds(there?.DECLAREGUID)
      expect(isHeld || isShared, `somebody else was there first: ${outcome.message}`).toBe(true)
      page = await open(false)
    } else if (outcome && !world.struck) expect.fail(`he is stopped on a good line: ${JSON.stringify(outcome)}`)
    return outcome
  }

  async function type(name: string, form: Form | undefined, fields: Row) {
    if (!form || form.state.value !== 'ready' || form.locked()) return
    Object.assign(form.record, fields)
    // What a new record says by itself is nobody's word, also when he has come back to it.
    const { first = {}, fields: typed = {} } = form.typedSoFar() ?? {}
    const own = Object.entries(typed).filter(([field, value]) => (value ?? '') !== (first[field] ?? ''))
    hand[name] = form.opened.value.isNew ? Object.fromEntries(own) : { ...hand[name], ...fields }
    keep(name, form.typedSoFar())
  }
  const says = {
    record: (XCINFO: string) => type('record', page?.record, { XCINFO }),
    // A new point is never written off.
    answer: async (ISYHDCHANGE: string) =>
      (isNew && ISYHDCHANGE === WRITTEN_OFF) || type('record', page?.record, { ISYHDCHANGE }),
    declaration: async (WXHS: string) =>
      page?.declares() &&
      type(tabOf(page.record.record.ISYHDCHANGE), await page.declaration(), { WXHS, ...degreesAt(WXHS) }),
    survey: async (VILLAGE: string) => page?.surveys() && type('survey', await page.survey(), { VILLAGE }),
  }

  page = await open(true)
  for (const step of steps) {
    vi.setSystemTime((now += 1000))
    const there = ofTask()
    switch (step.does) {
      case 'says':
        page ??= await open(true)
        await says[step.where](step.what)
        break
      case 'files': {
        page ??= await open(true)
        const outcome = await files(step.submits, step.fault)
        if (!outcome || outcome.ok || !page || step.then === 'nothing') break
        const { ISYHDCHANGE = '0' } = page.record.opened.value.record ?? {}
        const back = String(ISYHDCHANGE) === '0' ? CHANGED : String(ISYHDCHANGE)
        await says[step.then](step.then === 'answer' ? back : '3')
        await files(step.submits)
        break
      }
      case 'submits from the list':
        // Which may have been read before.
        if (there && !adds) {
          const outcome = await act(step.fault, () => handInRecord(there.GUID))
          const { DECLAREGUID, ISYHDCHANGE } = ofTask()!
          if (outcome?.ok && !outcome.left && (isNew || isDeclared(ISYHDCHANGE)))
            expect(holds(DECLAREGUID), 'it is handed in').toBe(true)
        }
        break
      case 'opens again':
        page = await open(step.knows, step.restores)
        break
      case 'time passes':
        await act(undefined, async () => undefined)
        break
      case 'colleague files': {
        if (there || isNew) break
        isShared = true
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
        if (adds || !there?.DECLAREGUID || !fits(there) || holds(there.DECLAREGUID)) break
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
  if (isNew && world.isDone) return
  expect(page, 'it opens').toBeTruthy()
  if (!page!.record.locked()) {
    expect(page!.record.record, 'what was typed is back').toMatchObject(hand.record ?? {})
    if (page!.declares())
      expect((await page!.declaration()).record, 'and what was declared').toMatchObject(
        hand[tabOf(page!.record.record.ISYHDCHANGE)] ?? {},
      )
    if (page!.surveys()) expect((await page!.survey()).record, 'and the survey').toMatchObject(hand.survey ?? {})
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

const known: [isNew: boolean, ownKeys: boolean, steps: Step[]][] = [
  // Another kind of declaration is in, the record that says so isn't, and the list hands the patrol in.
  [
    false,
    false,
    [
      { does: 'says', where: 'answer', what: CHANGED },
      { does: 'files', submits: false, then: 'nothing' },
      { does: 'opens again', knows: false, restores: false },
      { does: 'says', where: 'answer', what: WRITTEN_OFF },
      { does: 'files', submits: false, fault: { call: 3, ends: 'answer lost' }, then: 'nothing' },
      { does: 'submits from the list' },
    ],
  ],
  // What had been declared before a colleague filed the task is offered on his declaration.
  [
    false,
    false,
    [
      { does: 'says', where: 'answer', what: CHANGED },
      { does: 'says', where: 'declaration', what: '1' },
      { does: 'files', submits: false, fault: { call: 3, ends: 'request lost' }, then: 'nothing' },
      { does: 'colleague files', answer: CHANGED },
    ],
  ],
  // An answer was taken back to what the form had said by itself, and a colleague has another one.
  [
    false,
    false,
    [
      { does: 'says', where: 'answer', what: WRITTEN_OFF },
      { does: 'files', submits: false, fault: { call: 2, ends: 'closed before' }, then: 'nothing' },
      { does: 'files', submits: false, fault: { call: 0, ends: 'request lost' }, then: 'nothing' },
      { does: 'colleague files', answer: CHANGED },
      { does: 'says', where: 'record', what: 'a' },
      { does: 'says', where: 'answer', what: UNCHANGED },
    ],
  ],
  // A record that had arrived unanswered keeps what others have written into it.
  [
    false,
    true,
    [
      { does: 'files', submits: false, fault: { call: 1, ends: 'answer lost' }, then: 'nothing' },
      { does: 'colleague notes', what: 'x' },
      { does: 'says', where: 'record', what: 'a' },
      { does: 'files', submits: false, then: 'nothing' },
    ],
  ],
  // A change was taken back without an answer, and is said again.
  [
    false,
    false,
    [
      { does: 'says', where: 'answer', what: CHANGED },
      { does: 'files', submits: false, then: 'nothing' },
      { does: 'says', where: 'answer', what: UNCHANGED },
      { does: 'files', submits: false, fault: { call: 4, ends: 'answer lost' }, then: 'answer' },
    ],
  ],
  // Both kinds of declaration were saved, one over the other, and the first counts.
  [
    false,
    false,
    [
      { does: 'says', where: 'answer', what: CHANGED },
      { does: 'says', where: 'declaration', what: '1' },
      { does: 'files', submits: false, fault: { call: 3, ends: 'request lost' }, then: 'nothing' },
      { does: 'says', where: 'answer', what: WRITTEN_OFF },
      { does: 'says', where: 'declaration', what: '2' },
      { does: 'files', submits: false, fault: { call: 3, ends: 'request lost' }, then: 'nothing' },
      { does: 'says', where: 'answer', what: CHANGED },
      { does: 'files', submits: false, then: 'nothing' },
    ],
  ],
  // The position that goes with typed degrees is nobody else's word.
  [
    true,
    false,
    [
      { does: 'files', submits: false, fault: { call: 1, ends: 'request lost' }, then: 'nothing' },
      { does: 'says', where: 'declaration', what: '1' },
    ],
  ],
  // The answer for a new point was changed twice, and the declaration that the server has noted with it is his own.
  [
    true,
    false,
    [
      { does: 'says', where: 'answer', what: UNCHANGED },
      { does: 'files', submits: false, fault: { call: 0, ends: 'closed before' }, then: 'nothing' },
      { does: 'says', where: 'answer', what: CHANGED },
      { does: 'files', submits: false, fault: { call: 3, ends: 'answer lost' }, then: 'nothing' },
      { does: 'says', where: 'answer', what: UNCHANGED },
      { does: 'files', submits: false, then: 'nothing' },
    ],
  ],
]
const seed = Number(process.env.CHANCE ?? 1)
const numRuns = Number(process.env.CHANCE_RUNS ?? 800)
test('whatever crosses, a patrol, what it declares and its approval belong together', async () => {
  const steps = fc.array(step, { minLength: 2, maxLength: 20, size: 'max' })
  await fc.assert(fc.asyncProperty(fc.boolean(), fc.boolean(), steps, play), { seed, numRuns, examples: known })
}, 600_000)
