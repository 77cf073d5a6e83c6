/*
 * Property test of patrol saves. A patrol has four parts on the server: record, declaration, survey and approval. Users
 * send them one after the other over a bad connection, and change their input in between. Here a user, a colleague at
 * the same task and the levels of the approval act in random order on a small model of the server. The four parts must
 * always match. While the connection is good, only an approval or a colleague may stop a save.
 *
 * CHANCE=<seed> runs other sequences, CHANCE_RUNS=<n> sets their number. A failure prints its steps: add them to
 * `known`.
 */
import fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import {
  submitPatrol,
  submitPatrolByKey,
  findRefusedDeclarations,
  retryPendingSubmissions,
} from '@/common/hazard/submitPatrol'
import { POINT_CHANGED, resultNeedsDeclaration, POINT_UNCHANGED, POINT_WRITTEN_OFF } from '@/core/review'
import { CHANGE_TAB, patrolForm, WRITE_OFF_TAB } from '@/hazard/review/patrolForm'
import { createPatrolStore } from '@/hazard/review/patrolStore'
import { findPatrolSaveBlocker } from '@/hazard/review/serverPatrolStore'
import type { Row } from '@/platform/types'
import { kindByName } from '@/hazard/kinds'
import { sourceAndTargetForEmbedded } from '@/hazard/survey/surveyRecords'
import { createServerSurveyStore } from '@/hazard/survey/serverSurveyStore'
import { PLACE_FIELD_GROUPS } from '@/hazard/survey/placeFields'
import type { SurveyFormTable } from '@/hazard/survey/table'
import { createForm, type Form } from '@/record/form/engine'
import type { DraftInput } from '@/record/form/applyDraft'
import { combineRecords, type FormStore } from '@/record/form/store'
import { text, type FormTable } from '@/record/form/table'
import { bgScreen, hxScreen, type DeclarationTable } from './declarationForms'
import { createDeclarationStore } from './declarationStore'
import { savePatrol, type SavableForm } from './savePatrol'
import { trackPartsOnServer } from './patrolProgress'

const TASK = 't'
const CODE = 'p'
const NAME = '滑坡'

// ---- model of the server and of the connection
/** How a call fails: the request or the response is lost, the server refuses, or the phone closes the app. */
interface Fault {
  call: number
  ends: 'request lost' | 'answer lost' | 'refused' | 'closed before' | 'closed after'
}
const world = vi.hoisted(() => ({
  /** Whether the server does not know the point yet. */
  isNew: false,
  /** The survey of the point. */
  point: {} as Row,
  records: [] as Row[],
  declarations: [] as Row[],
  surveys: [] as Row[],
  approvals: [] as Row[],
  isDone: false,
  ownKeys: false,
  keys: 0,
  fault: undefined as Fault | undefined,
  calls: 0,
  /** Whether a call has failed in the way that `fault` describes. */
  struck: false,
  isDown: false,
  /** Whether the phone has closed the app: it then receives no response and writes nothing to its storage. */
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
const findByKey = (rows: Row[], GUID: unknown) => rows.find((row) => row.GUID === GUID)
const ofTask = () => world.records.find(({ TASKGUID }) => TASKGUID === TASK)
const approvalOf = (declaration: unknown) => world.approvals.findLast(({ of }) => of === declaration)
const holds = (declaration: unknown) => ['3', '1', '7'].includes(approvalOf(declaration)?.status)

function upsert(rows: Row[], key: string, sent: Row): string {
  const existing = findByKey(rows, key || sent.GUID)
  const GUID = existing?.GUID ?? ((!world.ownKeys && sent.GUID) || `k${++world.keys}`)
  if (existing) Object.assign(existing, sent, { GUID })
  else rows.push({ ...sent, GUID })
  return GUID
}
function saveRecord(key: string, sent: Row): string {
  expect(holds(findByKey(world.records, key || sent.GUID)?.DECLAREGUID), 'a record under approval is changed').toBe(
    false,
  )
  const { XCPEOPLE = sent.XCPEOPLE, DECLAREGUID } = findByKey(world.records, key || sent.GUID) ?? {}
  expect(sent.XCPEOPLE, "a colleague's record is not overwritten by mistake").toBe(XCPEOPLE)
  // If the record now refers to a different declaration, it has to be submitted again.
  const anew = sent.DECLAREGUID !== DECLAREGUID && { ISSUBMIT: '0' }
  const GUID = upsert(world.records, key, structuredClone({ ...sent, ...anew }))
  expect(world.records, 'a task has one record').toHaveLength(1)
  const now = findByKey(world.records, GUID)!
  expect(now.TASKGUID, 'the record stays with its task').toBe(TASK)
  if (world.isNew) expect(now.DECLAREGUID, 'the record of a new point has a declaration').toBeTruthy()
  world.isDone = (String(sent.ISYHDCHANGE) === POINT_UNCHANGED && !world.isNew) || now.ISSUBMIT === '1'
  return GUID
}
/** A colleague's correction of the survey must reach each copy that is made of the survey afterwards. */
const expectCorrection = (sent: Row, earlier: Row = world.point) =>
  expect([earlier.TEAM, world.point.TEAM], "a colleague's correction is changed back").toContain(sent.TEAM)
function saveDeclaration(key: string, sent: Row): string {
  expect(holds(key || sent.GUID), 'a declaration under approval is changed').toBe(false)
  const earlier = findByKey(world.declarations, key || sent.GUID)
  // A form that replaces the declaration of the other form sends all of its own fields.
  if (!world.isNew && (!earlier || earlier.STATETYPE === sent.STATETYPE)) expectCorrection(sent, earlier)
  const GUID = upsert(world.declarations, key, { AUDITSTATUS: '0', ...structuredClone(sent) })
  if (!surveyOf(GUID)) upsert(world.surveys, '', { ...world.point, GUID: '', SJLYID: GUID })
  return GUID
}
const surveyOf = (declaration: unknown) => world.surveys.find(({ SJLYID }) => SJLYID === declaration)
function saveSurvey(key: string, sent: Row): string {
  expect(holds(sent.SJLYID), 'a survey under approval is changed').toBe(false)
  if (!world.isNew) expectCorrection(sent, surveyOf(sent.SJLYID))
  const GUID = upsert(world.surveys, key, structuredClone(sent))
  expect(
    world.surveys.filter(({ SJLYID }) => SJLYID === sent.SJLYID),
    'a declaration has one survey',
  ).toHaveLength(1)
  return GUID
}
const fits = ({ ISYHDCHANGE, DECLAREGUID }: Row) =>
  world.isNew ||
  findByKey(world.declarations, DECLAREGUID)?.STATETYPE ===
    { [POINT_CHANGED]: 'U', [POINT_WRITTEN_OFF]: 'D' }[String(ISYHDCHANGE)]
function submit(key: string) {
  const record = findByKey(world.records, key)!
  expect(fits(record), 'the declaration fits the answer of the record').toBe(true)
  record.ISSUBMIT = '1'
  world.isDone = true
}
function commit(key: string) {
  expect(holds(key), 'a declaration is under approval twice').toBe(false)
  const record = world.records.find(({ DECLAREGUID }) => DECLAREGUID === key)
  const declared = findByKey(world.declarations, key)!
  expect(record, 'a declaration in approval belongs to a submitted patrol').toMatchObject({ ISSUBMIT: '1' })
  declared.AUDITSTATUS = '3'
  world.approvals.push({ of: key, status: '3', decisions: 0 })
}
function decide(passes: boolean) {
  const item = world.approvals.at(-1)
  if (item?.status !== '3') return
  const declared = findByKey(world.declarations, item.of)!
  item.decisions++
  item.status = declared.AUDITSTATUS = passes ? (declared.STATETYPE === 'D' ? '7' : '1') : '2'
  if (passes) return
  world.isDone = false
  for (const record of world.records) if (record.DECLAREGUID === item.of) record.ISSUBMIT = '0'
}

const acceptedReply = (resultdata: unknown) => ({ type: 1, resultdata })
vi.mock('@/common/script/user', () => ({
  user: {
    GetDetail: call((_, key) => findByKey(world.records, key)),
    GetEntityByTASKGUID: call(() => ofTask()),
    getTaskDataSet: call(() => ({ 任务下达: world.isDone ? [] : [{ STATUS: '待巡查' }] })),
    SaveEntityXC: call((key: string, _, record: Row) => acceptedReply(saveRecord(key, record)), true),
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
vi.mock('@/common/script/regionCodeApi', () => ({
  regionCodeApi: { IsRepeatedUNIFIEDCODE: call(() => world.declarations.length) },
}))
vi.mock('@/hazard/kinds', () => {
  const api = { GetST: call(() => world.point) }
  return { hazardKinds: [], kindByName: (name: string) => ({ name, tableCode: 'LANDSLIP', localTable: '', api }) }
})
vi.mock('@/common/hazard/hazardFormApi', () => ({
  hazardFormApi: {
    GetFormJson: call((_, _kind, declaration) => ({ resultdata: surveyOf(declaration) })),
    SaveQuickDataFormDC: call((_, key: string, survey: Row) => acceptedReply(saveSurvey(key, survey)), true),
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
      return acceptedReply({
        DECLAREGUID,
        XC_RECORDGUID: saveRecord('', { ...XCRecordDto, TASKGUID: TASK, DECLAREGUID }),
      })
    }, true),
    GetFormData: call((_, key) => findByKey(world.declarations, key)),
    // The point itself is in another approval. That must not affect the new declaration.
    GetYHDFormJson: call(() => ({ ...world.point, AUDITSTATUS: '3' })),
    SaveByXPC: call((_, declaration: Row, key: string) => {
      const GUID = saveDeclaration(key, declaration)
      return { ...acceptedReply(GUID), otherinfo: surveyOf(GUID)!.GUID }
    }, true),
    SubmitEntity: call((_, key: string) => acceptedReply(submit(key)), true),
    CommitSH: call((_, key: string) => acceptedReply(commit(key)), true),
  },
}))
vi.mock('@/common/script/session', () => ({
  session: {
    mode: 'online',
    isOpen: () => true,
    userId: () => 'me',
    user: () => ({ RealName: '陈志强' }),
    hazardCredentials: () => ({ token: 'x' }),
  },
}))
vi.mock('@/platform/kept', () => ({
  kept: {
    get: async (key: string) => JSON.parse(world.kept.get(key) ?? 'null') ?? undefined,
    set: async (key: string, value: unknown) => !world.isClosed && !!world.kept.set(key, JSON.stringify(value)),
    setShort: async (key: string, value: unknown) => !world.isClosed && !!world.kept.set(key, JSON.stringify(value)),
    remove: async (key: string) => !world.isClosed && world.kept.delete(key),
    keys: async (prefix: string) => [...world.kept.keys()].filter((key) => key.startsWith(prefix)),
  },
}))
vi.mock('@/common/hazard/updateRangeCodes', () => ({
  saveAndUpdateRangeCodes: (_from: string, _to: string, save: () => unknown) => save(),
}))
vi.mock('@/platform/messages', () => ({ visibleToast: {}, messages: { toast: () => undefined } }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { mapCenter: ['1', '2'] } }))

// ---- steps of a sequence
type Where = 'record' | 'answer' | 'declaration' | 'survey'
type Step =
  | { does: 'says'; where: Where; what: string }
  /**
   * `then`: what the user changes after a failure, before they save again. 'answer' stands for the result of the patrol
   * (`ISYHDCHANGE`): the user chooses the result that the record had when it was opened, or "changed" if it had none.
   */
  | { does: 'files'; submits: boolean; fault?: Fault; then: Where | 'nothing' }
  | { does: 'submits from the list'; fault?: Fault }
  /** `knows`: the task list was read again, and already has the record. */
  | { does: 'opens again'; knows: boolean; restores: boolean }
  | { does: 'time passes' }
  | { does: 'colleague files'; answer: string }
  | { does: 'colleague notes'; what: string }
  | { does: 'colleague corrects the survey'; what: string }
  | { does: 'colleague submits' }
  | { does: 'a level decides'; passes: boolean }

const answer = fc.constantFrom(POINT_UNCHANGED, POINT_CHANGED, POINT_CHANGED, POINT_WRITTEN_OFF)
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
  { weight: 1, arbitrary: does('colleague corrects the survey', { what: fc.constantFrom('x', 'y') }) },
  { weight: 1, arbitrary: does('colleague submits', {}) },
  { weight: 2, arbitrary: does('a level decides', { passes: fc.boolean() }) },
) as fc.Arbitrary<Step>

// ---- the forms, combined as useSaveAndLeave.ts does it
const FORMS: Record<string, DeclarationTable> = { [CHANGE_TAB]: bgScreen, [WRITE_OFF_TAB]: hxScreen }
const SURVEY: SurveyFormTable = {
  kind: kindByName(NAME)!,
  sections: [{ title: '', rows: [text('村', 'VILLAGE')] }],
  checks: [],
  fieldGroups: PLACE_FIELD_GROUPS,
}
function degreesAt(second: string): Row {
  const [orzLongitude, orzLatitude] = [103, 31].map((degree) => ({ degree, minute: 0, second: Number(second) }))
  return combineRecords({ orzLongitude, orzLatitude })
}
const pick = (row: Row, fields: string[]): Row => Object.fromEntries(fields.map((field) => [field, row[field]]))
const tabOf = (answer: unknown) => (String(answer) === POINT_WRITTEN_OFF ? WRITE_OFF_TAB : CHANGE_TAB)

async function play(isNew: boolean, ownKeys: boolean, steps: readonly Step[]) {
  vi.clearAllTimers()
  Object.assign(world, { isNew, records: [], declarations: [], surveys: [], approvals: [], kept: new Map() })
  world.point = { GUID: 'base', UNIFIEDCODE: CODE, VILLAGE: '', TEAM: '' }
  Object.assign(world, { isDone: false, ownKeys, keys: 0, fault: undefined, isDown: false, isClosed: false })
  let now = Date.parse('2026-03-16T08:00:00+08:00')

  /** The stored draft of each form. */
  let drafts: Record<string, string> = {}
  const storeDraft = (name: string, typed?: DraftInput) =>
    void (world.isClosed || (drafts[name] = JSON.stringify(typed ?? null)))
  const draftOf = (name: string): DraftInput | undefined => JSON.parse(drafts[name] ?? 'null') ?? undefined
  /** For each form, the input since the last complete save or discard. None of it may get lost. */
  let unsavedInput: Record<string, Row> = {}
  /** The last note that the colleague wrote into the record. */
  let colleaguesNote = ''
  /** Whether a colleague has changed this patrol. */
  let isShared = false
  /** Whether the user is still adding the new point: the page knows no task for it. */
  let addsPoint = isNew

  async function open(knows: boolean, restores = true) {
    // Keep the drafts of a new point: without them, the user would add the point a second time.
    if (!restores && !addsPoint) [drafts, unsavedInput] = [{}, {}]
    const listedRecord = (knows || isNew) && !addsPoint ? ofTask() : undefined
    // A finished task is read-only.
    if (listedRecord && world.isDone) return undefined
    const progress = trackPartsOnServer(
      addsPoint ? 'new' : TASK,
      structuredClone(listedRecord ?? {}),
      async (form, typed) => storeDraft(form, { fields: { ...typed, ...draftOf(form)?.fields } }),
    )
    await progress.restore()
    const { storedParts } = progress
    async function withDraft(name: string, form: Form): Promise<Form> {
      const draft = form.isLocked() ? undefined : draftOf(name)
      const choose = async (clashes: string[][], input: Row) => {
        expect(isShared, `a conflict needs a colleague: ${clashes}`).toBe(true)
        // In a conflict, this user always chooses their own values.
        return pick(input, clashes.flat())
      }
      if (draft) await form.restore(draft, choose)
      return form
    }
    const ofRecord = { TASKGUID: addsPoint ? '' : TASK, XCRECORDID: storedParts.XC_RECORDGUID, patrolDraftKey: '' }
    const recordStore = createPatrolStore(
      { ...ofRecord, defaultResult: addsPoint ? '0' : POINT_UNCHANGED, declareGuid: progress.declarationKeyFor },
      true,
    )
    const record = createForm(patrolForm, recordStore)
    await record.load(`r${now}`)
    if (record.state.value !== 'ready') return undefined
    await progress.switchToServerRecord(record.opened.value.record!)
    const DECLAREID = storedParts.DECLAREGUID
    await withDraft('record', record)

    const stores = new Map<Form, FormStore>([[record, recordStore]])
    const forms: Record<string, Form> = {}
    async function formOf(name: string, make: () => [FormTable, FormStore]): Promise<Form> {
      if (forms[name]) return forms[name]
      const [table, store] = make()
      const form = createForm(table, store)
      stores.set(form, store)
      await form.load(`${name}${now}`)
      if (addsPoint && form.opened.value.isNew)
        Object.assign(
          form.record,
          { UNIFIEDCODE: CODE, DISASTERUNITNAME: NAME, DISASTERTYPE: NAME, COUNTY: '510181', LOCATION: 'x' },
          name !== 'survey' && degreesAt('0'),
        )
      return (forms[name] = await withDraft(name, form))
    }
    const point = { UNIFIEDCODE: addsPoint ? '' : CODE, DISASTERTYPE: NAME, DISASTERUNITNAME: addsPoint ? '' : NAME }
    const declaration = async () => {
      const tab = tabOf(record.record.ISYHDCHANGE)
      const noteSavedKeys = (DECLAREGUID: string, ZhdGuid: string) =>
        progress.updateProgress({ DECLAREGUID, ZhdGuid }, tab)
      const declaredPoint = { ...point, DECLAREID }
      const form = await formOf(tab, () => [
        FORMS[tab]!,
        createDeclarationStore(FORMS[tab]!, declaredPoint, '', () => storedParts.DECLAREGUID, noteSavedKeys),
      ])
      // In the app, the record's form sends an event that sets this field.
      if (record.record.ISYHDCHANGE === POINT_CHANGED && !form.isLocked()) form.record.STATETYPE = FORMS[tab]!.stateType
      return form
    }
    const survey = () =>
      formOf('survey', () => {
        const host = { ...point, origin: 'st', DECLAREID: storedParts.DECLAREGUID }
        const keys = () => ({ ...host, ZhdGuid: storedParts.ZhdGuid, DECLAREID: storedParts.DECLAREGUID })
        return [SURVEY, createServerSurveyStore(SURVEY, sourceAndTargetForEmbedded(host, true), keys)]
      })

    const saved = new Set<Form>()
    const partOf = (name: string, form: Form): SavableForm & { unsavedFields(): Row } => ({
      unsavedFields: form.unsavedFields,
      isSaved: () => saved.has(form) && !Object.keys(form.unsavedFields()).length,
      async Savedata(way) {
        const store = stores.get(form)!
        const outcome = await form.save({
          saveMethod: way?.(store) ?? store,
          storeProgress: async () => storeDraft(name, form.unsavedInput()),
        })
        if (outcome.ok) saved.add(form)
        storeDraft(name, form.unsavedInput())
        return outcome
      },
    })
    const declares = () => isNew || String(record.record.ISYHDCHANGE) !== POINT_UNCHANGED
    return {
      record,
      declares,
      surveys: () => declares() && tabOf(record.record.ISYHDCHANGE) === CHANGE_TAB,
      declaration,
      survey,
      async file(submits: boolean) {
        const tab = tabOf(record.record.ISYHDCHANGE)
        const outcome = await savePatrol({
          submitsNow: submits && declares(),
          storedParts,
          updateProgress: (now) => progress.updateProgress(now, tab),
          recordForm: { ...partOf('record', record), findSaveBlocker: () => findPatrolSaveBlocker(record) },
          declarationForm: declares() ? progress.wrapDeclarationForm(partOf(tab, await declaration()), tab) : undefined,
          surveyForm: this.surveys() ? partOf('survey', await survey()) : undefined,
          newPointProject: addsPoint ? { PROJECTGUID: 'g' } : undefined,
        })
        if (outcome.ok) {
          await progress.remove()
          if (!world.isClosed) drafts = {}
        }
        return outcome
      },
    }
  }

  let page: Awaited<ReturnType<typeof open>>
  /** Runs one action of the user with a fault. After that the connection works again, and a closed app is reopened. */
  async function act<T>(fault: Fault | undefined, run: () => Promise<T>): Promise<T | undefined> {
    Object.assign(world, { fault, calls: 0, struck: false })
    const outcome = await run()
    const { struck, isClosed } = world
    await retryPendingSubmissions()
    if (world.isClosed) page = undefined
    Object.assign(world, { fault: undefined, isDown: false, isClosed: false, struck })
    // Return no outcome if the app was closed: the user did not see it.
    return isClosed ? undefined : outcome
  }

  async function savePage(submits: boolean, fault?: Fault) {
    if (!page || page.record.isLocked()) return undefined
    const { record } = page.record
    const typed = { XCINFO: record.XCINFO, answer: String(record.ISYHDCHANGE) }
    const declares = page.declares()
    // Stop if a form could not be loaded: the user can't fill it in.
    const forms = [declares && (await page.declaration()), page.surveys() && (await page.survey())]
    if (forms.some((form) => form && form.state.value !== 'ready')) return undefined
    const [homes, village] = forms.map((form) => form && (form.record.WXHS ?? form.record.VILLAGE))
    const declared = world.declarations.length
    const outcome = await act(fault, () => page!.file(submits))
    const serverRecord = ofTask()
    if (outcome?.ok) {
      page = undefined
      unsavedInput = {}
      addsPoint = false
      expect(serverRecord, 'a save that reports success has stored the record').toMatchObject({ XCINFO: typed.XCINFO })
      expect(String(serverRecord!.ISYHDCHANGE), 'a save that reports success has stored the answer').toBe(typed.answer)
      const { DECLAREGUID } = serverRecord!
      if (declares)
        expect(
          findByKey(world.declarations, DECLAREGUID)?.WXHS,
          'a save that reports success has stored the declaration',
        ).toBe(homes)
      if (village)
        expect(surveyOf(DECLAREGUID)?.VILLAGE, 'a save that reports success has stored the survey').toBe(village)
      if (declares && submits && !outcome.todo)
        expect(holds(DECLAREGUID), 'a submitted patrol is in its approval').toBe(true)
    } else if (outcome && 'outdated' in outcome) {
      expect(world.declarations, 'a save that stops because of a colleague has stored no declaration').toHaveLength(
        declared,
      )
      expect(outcome.message, "the user's own record does not stop the save").not.toContain('陈志强')
      const isHeld = holds(serverRecord?.DECLAREGUID)
      expect(isHeld || isShared, `only an approval or a colleague can stop the save: ${outcome.message}`).toBe(true)
      page = await open(false)
    } else if (outcome && !world.struck)
      expect.fail(`the save failed with a good connection: ${JSON.stringify(outcome)}`)
    return outcome
  }

  async function type(name: string, form: Form | undefined, fields: Row) {
    if (!form || form.state.value !== 'ready' || form.isLocked()) return
    Object.assign(form.record, fields)
    // Initial values of a new record don't count as input, not even when the user typed them again.
    const { first = {}, fields: typed = {} } = form.unsavedInput() ?? {}
    const own = Object.entries(typed).filter(([field, value]) => (value ?? '') !== (first[field] ?? ''))
    unsavedInput[name] = form.opened.value.isNew ? Object.fromEntries(own) : { ...unsavedInput[name], ...fields }
    storeDraft(name, form.unsavedInput())
  }
  const inputs = {
    record: (XCINFO: string) => type('record', page?.record, { XCINFO }),
    // The app offers no write-off for a new point.
    answer: async (ISYHDCHANGE: string) =>
      (isNew && ISYHDCHANGE === POINT_WRITTEN_OFF) || type('record', page?.record, { ISYHDCHANGE }),
    declaration: async (WXHS: string) =>
      page?.declares() &&
      type(tabOf(page.record.record.ISYHDCHANGE), await page.declaration(), { WXHS, ...degreesAt(WXHS) }),
    survey: async (VILLAGE: string) => page?.surveys() && type('survey', await page.survey(), { VILLAGE }),
  }

  page = await open(true)
  for (const step of steps) {
    vi.setSystemTime((now += 1000))
    const serverRecord = ofTask()
    switch (step.does) {
      case 'says':
        page ??= await open(true)
        await inputs[step.where](step.what)
        break
      case 'files': {
        page ??= await open(true)
        const outcome = await savePage(step.submits, step.fault)
        if (!outcome || outcome.ok || !page || step.then === 'nothing') break
        const { ISYHDCHANGE = '0' } = page.record.opened.value.record ?? {}
        const back = String(ISYHDCHANGE) === '0' ? POINT_CHANGED : String(ISYHDCHANGE)
        await inputs[step.then](step.then === 'answer' ? back : '3')
        await savePage(step.submits)
        break
      }
      case 'submits from the list':
        // The user can submit as soon as the server has the record, even if the open page does not know it yet.
        if (serverRecord && !addsPoint) {
          const outcome = await act(step.fault, () => submitPatrolByKey(serverRecord.GUID))
          const { DECLAREGUID, ISYHDCHANGE } = ofTask()!
          if (outcome?.ok && !outcome.todo && (isNew || resultNeedsDeclaration(ISYHDCHANGE)))
            expect(holds(DECLAREGUID), 'a submitted patrol is in its approval').toBe(true)
        }
        break
      case 'opens again':
        page = await open(step.knows, step.restores)
        break
      case 'time passes':
        await act(undefined, async () => undefined)
        break
      case 'colleague files': {
        if (serverRecord || isNew) break
        isShared = true
        const declared = resultNeedsDeclaration(step.answer) && {
          DECLAREGUID: saveDeclaration('', {
            ...world.point,
            GUID: '',
            WXHS: '9',
            STATETYPE: FORMS[tabOf(step.answer)]!.stateType,
          }),
        }
        saveRecord('', { TASKGUID: TASK, XCPEOPLE: '唐敏', XCINFO: 'c', ISYHDCHANGE: step.answer, ...declared })
        break
      }
      case 'colleague notes':
        if (!serverRecord || holds(serverRecord.DECLAREGUID)) break
        serverRecord.NOTE = colleaguesNote = step.what
        break
      case 'colleague corrects the survey':
        world.point.TEAM = step.what
        break
      case 'colleague submits':
        if (addsPoint || !serverRecord?.DECLAREGUID || !fits(serverRecord) || holds(serverRecord.DECLAREGUID)) break
        submit(serverRecord.GUID)
        commit(serverRecord.DECLAREGUID)
        break
      case 'a level decides':
        decide(step.passes)
    }
  }

  // ---- the connection works again: the user restores the drafts and saves
  await act(undefined, async () => {
    for (const { record, declaration } of await findRefusedDeclarations()) await submitPatrol(record, declaration)
  })
  page = await open(false)
  if (isNew && world.isDone) return
  expect(page, 'the patrol opens').toBeTruthy()
  if (!page!.record.isLocked()) {
    expect(page!.record.record, 'the input of the record is restored').toMatchObject(unsavedInput.record ?? {})
    if (page!.declares())
      expect((await page!.declaration()).record, 'the input of the declaration is restored').toMatchObject(
        unsavedInput[tabOf(page!.record.record.ISYHDCHANGE)] ?? {},
      )
    if (page!.surveys())
      expect((await page!.survey()).record, 'the input of the survey is restored').toMatchObject(
        unsavedInput.survey ?? {},
      )
  }
  const expectedNote = page!.record.record.XCINFO
  let outcome = await savePage(false)
  if (page) outcome = await savePage(false)
  if (outcome) expect(outcome, 'the patrol can be saved').toMatchObject({ ok: true })
  if (outcome) expect(ofTask()!.XCINFO).toBe(expectedNote)
  if (colleaguesNote) expect(ofTask()!.NOTE, "a colleague's note stays").toBe(colleaguesNote)
  const { ISSUBMIT, DECLAREGUID, ISYHDCHANGE } = ofTask() ?? {}
  if (ISSUBMIT === '1' && resultNeedsDeclaration(ISYHDCHANGE))
    expect(approvalOf(DECLAREGUID), 'a submitted declaration is in an approval').toBeTruthy()
}

beforeAll(() => void vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] }))
afterAll(() => void vi.useRealTimers())

const known: [isNew: boolean, ownKeys: boolean, steps: Step[]][] = [
  // A colleague corrects the survey of the point while the patrol is open.
  [
    false,
    false,
    [
      { does: 'says', where: 'answer', what: POINT_CHANGED },
      { does: 'says', where: 'declaration', what: '1' },
      { does: 'says', where: 'survey', what: '1' },
      { does: 'colleague corrects the survey', what: 'x' },
      { does: 'files', submits: false, then: 'nothing' },
    ],
  ],
  // The user submits the patrol from the list after the other form has overwritten its declaration. The record on the
  // server still has the old result.
  [
    false,
    false,
    [
      { does: 'says', where: 'answer', what: POINT_CHANGED },
      { does: 'files', submits: false, then: 'nothing' },
      { does: 'opens again', knows: false, restores: false },
      { does: 'says', where: 'answer', what: POINT_WRITTEN_OFF },
      { does: 'files', submits: false, fault: { call: 3, ends: 'answer lost' }, then: 'nothing' },
      { does: 'submits from the list' },
    ],
  ],
  // The user saves a declaration. Then a colleague saves the record of the task with a declaration of their own. The
  // user's input is restored in the colleague's declaration.
  [
    false,
    false,
    [
      { does: 'says', where: 'answer', what: POINT_CHANGED },
      { does: 'says', where: 'declaration', what: '1' },
      { does: 'files', submits: false, fault: { call: 4, ends: 'request lost' }, then: 'nothing' },
      { does: 'colleague files', answer: POINT_CHANGED },
    ],
  ],
  // The user changes the result of the patrol back to the initial result, while a colleague has chosen a different
  // result.
  [
    false,
    false,
    [
      { does: 'says', where: 'answer', what: POINT_WRITTEN_OFF },
      { does: 'files', submits: false, fault: { call: 3, ends: 'closed before' }, then: 'nothing' },
      { does: 'files', submits: false, fault: { call: 0, ends: 'request lost' }, then: 'nothing' },
      { does: 'colleague files', answer: POINT_CHANGED },
      { does: 'says', where: 'record', what: 'a' },
      { does: 'says', where: 'answer', what: POINT_UNCHANGED },
    ],
  ],
  // The server has stored a record although the save got no response: the retry keeps what a colleague has added to it.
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
  // The user reports a change, withdraws it in a save that gets no response, and then reports the change again.
  [
    false,
    false,
    [
      { does: 'says', where: 'answer', what: POINT_CHANGED },
      { does: 'files', submits: false, then: 'nothing' },
      { does: 'says', where: 'answer', what: POINT_UNCHANGED },
      { does: 'files', submits: false, fault: { call: 4, ends: 'answer lost' }, then: 'answer' },
    ],
  ],
  // The two declaration forms overwrote each other, and the user finally needs the declaration of the first form.
  [
    false,
    false,
    [
      { does: 'says', where: 'answer', what: POINT_CHANGED },
      { does: 'says', where: 'declaration', what: '1' },
      { does: 'files', submits: false, fault: { call: 4, ends: 'request lost' }, then: 'nothing' },
      { does: 'says', where: 'answer', what: POINT_WRITTEN_OFF },
      { does: 'says', where: 'declaration', what: '2' },
      { does: 'files', submits: false, fault: { call: 4, ends: 'request lost' }, then: 'nothing' },
      { does: 'says', where: 'answer', what: POINT_CHANGED },
      { does: 'files', submits: false, then: 'nothing' },
    ],
  ],
  // The position that the app computed from typed degrees must not count as a colleague's change.
  [
    true,
    false,
    [
      { does: 'files', submits: false, fault: { call: 1, ends: 'request lost' }, then: 'nothing' },
      { does: 'says', where: 'declaration', what: '1' },
    ],
  ],
  // The user changes the result of the patrol at a new point twice. The server's record then refers to the user's own
  // declaration, not to a colleague's.
  [
    true,
    false,
    [
      { does: 'says', where: 'answer', what: POINT_UNCHANGED },
      { does: 'files', submits: false, fault: { call: 0, ends: 'closed before' }, then: 'nothing' },
      { does: 'says', where: 'answer', what: POINT_CHANGED },
      { does: 'files', submits: false, fault: { call: 3, ends: 'answer lost' }, then: 'nothing' },
      { does: 'says', where: 'answer', what: POINT_UNCHANGED },
      { does: 'files', submits: false, then: 'nothing' },
    ],
  ],
]
const seed = Number(process.env.CHANCE ?? 1)
const numRuns = Number(process.env.CHANCE_RUNS ?? 800)
test('after any sequence of failures, the record, declaration, survey and approval of a patrol match', async () => {
  const steps = fc.array(step, { minLength: 2, maxLength: 20, size: 'max' })
  await fc.assert(fc.asyncProperty(fc.boolean(), fc.boolean(), steps, play), { seed, numRuns, examples: known })
}, 600_000)
