/*
 * Tests the stores of most pages that save records, each against a small simulated server. The server gives the records
 * its own keys or keeps the keys of the phone, and writes times in its own format. A simulated user types, saves, gets
 * no response, corrects the input, and reopens the closed app. No other user changes the records. With a working
 * connection, the next save has to succeed without any question about a colleague, and the record has to be on the
 * server exactly once. CHANCE=<seed> runs other random steps, and CHANCE_RUNS=<n> runs more of them.
 */
import fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { NewGuid } from '@/core/ids'
import { landslipForm } from '@/hazard/forms/landslip'
import { checkForm, createCheckStore } from '@/hazard/review/checkForm'
import { createDecisionForm, createDecisionStore } from '@/hazard/review/decision'
import { sourceAndTargetForPage } from '@/hazard/survey/surveyRecords'
import { createServerSurveyStore } from '@/hazard/survey/serverSurveyStore'
import {
  consultationForm,
  createStoreForExistingConsultation,
  createStoreForNewConsultation,
} from '@/pages/application/consultation/parts/consultation'
import { reportForm, createStoreForNewDisasterReport } from '@/pages/application/disasterreport/parts/reportForm'
import { logForm, storeForNewLog } from '@/pages/application/dutylog/parts/logForm'
import { storeForNewWarning, warningForm } from '@/pages/application/forecastwarning/parts/warning'
import { articleForm, storeForNewArticle } from '@/pages/application/fzknowledge/parts/article'
import {
  answerForm,
  createStoreForNewAnswer,
  questionForm,
  storeForNewQuestion,
} from '@/pages/application/messageBoard/parts/board'
import { loadCrackFields } from '@/pages/application/monitorinfo/parts/cracks'
import { createStoreForNewPatrol, createPatrolSender } from '@/pages/application/monitorinfo/parts/patrol'
import { registerCracksBeforeSending } from '@/pages/application/monitorinfo/parts/registerCracks'
import { noticeForm, storeForNewNotice } from '@/pages/application/noticemessage/parts/notice'
import { dangerForm, createDangerStore } from '@/pages/application/qcqf/parts/danger'
import { documentsForm, createDocumentsStore } from '@/pages/application/qcqf/parts/documents'
import { householdForm, createHouseholdStore } from '@/pages/application/qcqf/parts/household'
import type { HttpRequest, Query, Reply, Row } from '@/platform/types'
import { createForm, type Form } from '@/record/form/engine'
import { extractRecord, combineRecords, type FormStore } from '@/record/form/store'
import type { FormTable } from '@/record/form/table'

type Failure = 'request lost' | 'answer lost' | 'refused' | 'refused by gateway'
const world = vi.hoisted(() => ({
  rows: [] as Row[],
  cracks: [] as Row[],
  ownKeys: false,
  /**
   * The next failure: `ends` says how the call fails, and `after` is the number of calls that succeed before it. Only
   * calls that change data count.
   */
  fault: undefined as { after: number; ends: Failure } | undefined,
  end(): Failure | undefined {
    return this.fault && this.fault.after-- === 0 ? this.fault.ends : undefined
  },
  /** Calls of the current save, shown when a test fails. */
  calls: [] as string[],
  take: (_path: string, _body: Row): unknown => null,
  read: (_path: string): unknown => null,
}))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { baseUrl: '' }, settingsReady: async () => true }))
vi.mock('@/common/script/session', () => ({
  session: {
    mode: 'online',
    isOpen: () => true,
    userId: () => '12',
    user: () => ({ RealName: '何敏', userName: '何敏', userId: '12' }),
    hazardCredentials: () => ({ token: 't' }),
  },
}))
vi.mock('@/platform/device', () => ({
  device: { locate: async () => undefined },
  isPositionAllowed: async () => false,
}))
vi.mock('@/platform/http', async (original) => ({
  ...(await original<object>()),
  http: {
    async request(sent: HttpRequest): Promise<Reply | undefined> {
      const body = typeof sent.data === 'string' ? JSON.parse(sent.data) : structuredClone(sent.data ?? {})
      const path = decodeURIComponent(sent.url)
      const changes = /\/(\w*Save|Audit[CH])/.test(path)
      const ends = changes && world.end()
      if (ends === 'request lost') return undefined
      const withStatus200 = (data: unknown) => ({
        statusCode: 200,
        data,
        header: {},
        errMsg: 'request:ok',
        config: sent,
      })
      if (ends === 'refused by gateway') return withStatus200({ code: 500, success: false, msg: '系统繁忙' })
      const refusal = { type: 0, message: '系统繁忙', resultdata: null }
      const Result = ends === 'refused' ? refusal : changes ? world.take(path, body) : world.read(path)
      world.calls.push(`${path} -> ${JSON.stringify(Result)}`)
      if (ends === 'answer lost') return undefined
      return withStatus200({ Success: true, Result: structuredClone(Result) })
    },
  },
}))
vi.mock('@/pages/application/consultation/parts/messaging', () => ({
  createMessagingAccounts: async () => undefined,
  signInAndChangeGroup: async () =>
    world.end() ? { ok: false, message: '服务器没有应答' } : { ok: true, data: 'group' },
}))

// ---- simulated server
/** Formats in which the server may write 2026-03-16 08:00:07. */
const TIME_FORMATS: ((time: string) => string)[] = [
  (time) => time,
  (time) => time.replace(' ', 'T'),
  (time) => time.replace(/-0?/g, '/'),
  (time) => time.slice(0, 16),
  (time) => `${time.replace(' ', 'T')}.000`,
]
const accepted = (resultdata: unknown) => ({ type: 1, resultdata })
/**
 * Answers a call that reads data: with one record if the path contains `GetFormJson`, otherwise with the list of all
 * records.
 */
const read = (key: string, path: string) =>
  /GetFormJson/.test(path)
    ? (world.rows.find((row) => [row.GUID, row.UNIFIEDCODE].includes(key)) ?? null)
    : { rows: world.rows, records: world.rows.length }
/** Changes the record with this key, or adds the record as the newest one. */
function put(record: Row, KEY = 'GUID', key = String(record[KEY] || '')): string {
  const existing = world.rows.find((row) => key && row[KEY] === key)
  if (existing) Object.assign(existing, record, { [KEY]: key })
  else world.rows.unshift({ ...record, [KEY]: world.ownKeys || !key ? `k${world.rows.length}` : key })
  return (existing ?? world.rows[0]!)[KEY]
}

// ---- the pages
interface Page {
  /** Table and store of the page's form. `saved`: the existing record, after the first save. */
  open(saved?: Row): [FormTable, FormStore]
  /** Fields that the user fills in, named as on the server. */
  fields: string[]
  begins?: Row
  /**
   * `take` handles a call that changes data, and `read` a call that only reads data. `key`: the record key in the URL
   * of the call.
   */
  take?(body: Row, key: string, path: string): unknown
  read?(key: string, path: string): unknown
}
function decide(body: Row) {
  if (world.rows.length) return { type: 0, message: '已经审批', resultdata: null }
  world.rows.push({ ...body, GUID: 'r', SHYJ: body.OPTION })
  return accepted('r')
}
const decided = { GUID: 'r', type: '3', UNIFIEDCODE: '1', DISASTERNAME: '青龙嘴' }
const widthsIn = (path: string) => world.rows.flatMap(({ values }) => values).filter(({ GUID }) => path.includes(GUID))
const sendPatrol = registerCracksBeforeSending(createPatrolSender(monitorRecordApi.addwaringHP), async () =>
  expect.unreachable('asked about a colleague'),
)

const pages: { [name: string]: Page } = {
  'disaster report': {
    open: () => [reportForm, createStoreForNewDisasterReport()],
    fields: ['DANGECASETITLE', 'HAPPENPLACE'],
  },
  danger: {
    open: () => [dangerForm, createDangerStore('1')],
    fields: ['DANGECASETITLE', 'ALARMDETAIL'],
    take: (body) => accepted(put(body, 'UNIFIEDCODE')),
  },
  'duty log': { open: () => [logForm, storeForNewLog], fields: ['DUTYNAME', 'WEATHER'] },
  notice: {
    open: () => [noticeForm, storeForNewNotice],
    fields: ['F_FullHead', 'F_AuthorName'],
    take: (body) => accepted(put({ ...body, F_ReleaseTime: body.F_CreateDate }, 'F_NewsId')),
  },
  warning: { open: () => [warningForm, storeForNewWarning], fields: ['DISASTERNAME', 'WARNINGCONTENT'] },
  article: { open: () => [articleForm, storeForNewArticle], fields: ['TITLE', 'CONTEND'] },
  question: { open: () => [questionForm, storeForNewQuestion], fields: ['PROBLEMNAME', 'DESCRIBTION'] },
  answer: { open: () => [answerForm, createStoreForNewAnswer('question')], fields: ['ANSWER'], read: () => world.rows },
  'patrol of cracks': {
    open: () => [
      { timeField: 'MONITORTIME', sections: [], checks: [] },
      createStoreForNewPatrol({ UNIFIEDCODE: '1' }, () => loadCrackFields('1') as Promise<Row>, sendPatrol),
    ],
    fields: ['REMARKS', 'WEATHER'],
    begins: { 'code.new': 'LF9', 'place.new': '斜坡后缘', 'width.new': '3', cracks: [{ id: 'new' }] },
    take({ MonitorRecordEntity, MonitorDataList, ...crack }, _, path) {
      if (!/SaveRelationForm/.test(path)) return accepted(put({ ...MonitorRecordEntity, values: MonitorDataList }))
      world.cracks.push({ ...crack, GUID: `c${world.cracks.length}` })
      return accepted(world.cracks.at(-1))
    },
    read(key, path) {
      if (/GetRealtion/.test(path)) return JSON.stringify(world.cracks)
      return /GetValue/.test(path) ? widthsIn(path) : read(key, path)
    },
  },
  documents: {
    open: (saved) => [documentsForm, createDocumentsStore(saved ? '1' : '')],
    fields: ['plan.ALARMTEL', 'work.RISKDUTYPHONE'],
    begins: { 'basic.UNIFIEDCODE': '1', 'plan.UNIFIEDCODE': '1' },
    take({ entity: plan, entity2: work }) {
      put({ ...combineRecords({ plan, work }), 'plan.GUID': 'a', 'work.GUID': 'b' }, 'plan.UNIFIEDCODE')
      return accepted({ a: 'a', b: 'b' })
    },
    read(_, path) {
      if (/BASICINFO/.test(path)) return { UNIFIEDCODE: '1' }
      return world.rows[0] ? extractRecord(world.rows[0], /WORKUNDER/.test(path) ? 'work' : 'plan') : null
    },
  },
  household: {
    open: (saved) => [
      householdForm,
      createHouseholdStore(saved ? { data: JSON.stringify(saved) } : { type: 'news', JBData: '{"UNIFIEDCODE":"1"}' }),
    ],
    fields: ['HOUSEHOLDERNAME', 'ADDRESS'],
    take: (body) => accepted({ ...body, GUID: put(body) }),
    read: () => world.rows,
  },
  consultation: {
    open: (saved) => [
      consultationForm,
      saved ? createStoreForExistingConsultation(saved.YJHSID, 'group') : createStoreForNewConsultation(),
    ],
    fields: ['HSNAME', 'REMARKS'],
    take: (body, key) => accepted(put(body, 'YJHSID', key)),
    read: (key, path) => (/ById/.test(path) ? world.rows : read(key, path)),
  },
  survey: {
    open(saved) {
      const source: Query = saved ? { sjly: '3', sjlyid: saved.F_DCXMID, UNIFIEDCODE: '1' } : { PROJECTID: 'p' }
      return [landslipForm, createServerSurveyStore(landslipForm, sourceAndTargetForPage(source, true))]
    },
    fields: ['TEAM', 'SURVEYHEADER'],
    begins: { UNIFIEDCODE: '1', DISASTERUNITNAME: '青龙嘴' },
    take(body, key) {
      if (!key && world.rows.length) return { type: 0, message: '统一编号重复！', resultdata: null }
      const GUID = world.ownKeys ? 'g' : body.GUID
      return accepted(put({ ...body, GUID, SJLY: '3', SJLYID: 'k0', F_DCXMID: key }, 'F_DCXMID'))
    },
    read(_, path) {
      if (path.includes('IsRepeatedUNIFIEDCODE')) return world.rows.length
      return /BASICINFO/.test(path) ? accepted(world.rows[0] ?? null) : (world.rows[0] ?? null)
    },
  },
  decision: {
    open: () => [createDecisionForm(decided), createDecisionStore(decided)],
    fields: ['OPTION'],
    begins: { ISTG: '通过' },
    take: decide,
  },
  'check on site': {
    open: () => [checkForm, createCheckStore({ ...decided, sjlyid: 's' }, true)],
    fields: ['OPTION'],
    begins: { ISTG: '通过' },
    take: decide,
    read: () => ({ 滑坡: world.rows.length ? [] : [{ GUID: 'r' }] }),
  },
}

// ---- random steps
type Step =
  | { does: 'types'; field: number; value: string }
  | { does: 'saves'; fault?: { after: number; ends: Failure } }
  | { does: 'closes' }
const ends = fc.constantFrom<Failure>('request lost', 'answer lost', 'answer lost', 'refused', 'refused by gateway')
const fault = fc.option(fc.record({ after: fc.nat(1), ends }), { nil: undefined })
const value = fc.constantFrom('a', 'b')
const step = fc.oneof(
  { weight: 3, arbitrary: fc.record({ does: fc.constant('types'), field: fc.nat(1), value }) },
  { weight: 4, arbitrary: fc.record({ does: fc.constant('saves'), fault }) },
  { weight: 1, arbitrary: fc.record({ does: fc.constant('closes') }) },
) as fc.Arbitrary<Step>

async function play(page: Page, ownKeys: boolean, format: number, steps: readonly Step[]) {
  const withServerTimes = (body: Row): Row =>
    JSON.parse(JSON.stringify(body).replace(/\d{4}-\d\d-\d\d \d\d:\d\d:\d\d/g, TIME_FORMATS[format]!))
  const { take = (body: Row) => accepted(put(body)) } = page
  const keyIn = (path: string) => /[?&]\w+=([^&]+)/.exec(path)?.[1] ?? ''
  Object.assign(world, { rows: [], cracks: [], ownKeys, fault: undefined })
  world.take = (path, body) => take(withServerTimes(body), keyIn(path), path)
  world.read = (path) => (page.read ?? read)(keyIn(path), path)

  let form: Form
  /** The user's input as the phone stores it. */
  let draft: { id: string; typed: string } | undefined
  /** Number of records that the user has saved. */
  let savedCount = 0
  let isOver = false
  function keep() {
    const typed = form.unsavedInput()
    draft = typed && { id: form.keyIfNew(), typed: JSON.stringify(typed) }
  }
  async function open(existing?: Row) {
    vi.setSystemTime(Date.now() + 61_000)
    form = createForm(...page.open(existing))
    await form.load(draft?.id ?? NewGuid())
    expect(form.state.value, 'the form opens').toBe('ready')
    if (draft)
      await form.restore(JSON.parse(draft.typed), async () => expect.unreachable('no colleague has changed the record'))
    else if (!existing)
      Object.assign(form.record, page.begins, Object.fromEntries(page.fields.map((field) => [field, '0'])))
  }
  async function save(fault?: (Step & { does: 'saves' })['fault']) {
    vi.setSystemTime(Date.now() + 61_000)
    world.fault = fault && { ...fault }
    world.calls = []
    const isNew = form.opened.value.isNew
    const outcome = await form.save({
      storeProgress: async () => keep(),
      confirmSecondRecord: async () => !!++savedCount,
    })
    const isGood = !world.fault || world.fault.after >= 0
    world.fault = undefined
    keep()
    const typed = Object.fromEntries(page.fields.map((field) => [field, form.record[field]]))
    const [onServer] = world.rows
    if (!outcome.ok && outcome.earlierKeys) {
      expect(onServer).not.toMatchObject(typed)
      expect(outcome.message, 'the message names the decision that counts').toContain(`（${onServer!.OPTION}）`)
      return void (isOver = true)
    }
    const why = [JSON.stringify(outcome), 'The server was asked:', ...world.calls].join('\n')
    if (!outcome.ok)
      return void (isGood && expect.unreachable(`a save with a working connection has to succeed: ${why}`))
    if (isNew) savedCount++
    expect(onServer, `the input is on the server: ${why}`).toMatchObject(typed)
    expect(world.rows, 'each record is on the server once').toHaveLength(savedCount)
    expect(world.cracks.length, 'a new crack is on the server once').toBeLessThanOrEqual(savedCount)
    const { appendOnly } = page.open()[1]
    isOver = appendOnly === 'one'
    draft = undefined
    // A form that only adds records is opened again for the next record. Any other form stays open and is saved again.
    if (appendOnly === 'many') await open()
  }

  await open()
  for (const current of [...steps, { does: 'saves' } as Step]) {
    if (isOver) return
    if (current.does === 'types') form!.record[page.fields[current.field % page.fields.length]!] = current.value
    else if (current.does === 'saves') await save(current.fault)
    else {
      keep()
      await open(form!.opened.value.isNew ? undefined : world.rows[0])
    }
  }
}

beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-03-16T08:00:07+08:00') }))
afterAll(() => void vi.useRealTimers())

const seed = Number(process.env.CHANCE ?? 1)
const numRuns = Number(process.env.CHANCE_RUNS ?? 60)
test.each(Object.entries(pages))(
  'a %s is saved exactly once, even if requests or responses are lost',
  async (_, page) => {
    const steps = fc.array(step, { minLength: 2, maxLength: 8 })
    await fc.assert(
      fc.asyncProperty(fc.boolean(), fc.nat(TIME_FORMATS.length - 1), steps, (ownKeys, format, steps) =>
        play(page, ownKeys, format, steps),
      ),
      { seed, numRuns },
    )
  },
  600_000,
)
