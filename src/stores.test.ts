/*
 * The stores of pages that save records, each against a small server: one that gives its own keys or keeps the phone's,
 * and writes times in its own way. One person fills in, taps, loses answers, corrects, and finds the app closed; nobody
 * else is there. On a good line his save ends well at the first tap, he is asked about nobody, and what he typed is on
 * the server, once.
 *
 * CHANCE=<seed> plays other steps, CHANCE_RUNS=<n> more of them.
 */
import fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { monitorRecordApi } from '@/common/hazard/monitorRecordApi'
import { NewGuid } from '@/core/ids'
import { landslip } from '@/hazard/forms/landslip'
import { checkForm, checkStore } from '@/hazard/review/checkForm'
import { decisionForm, decisionStore } from '@/hazard/review/decision'
import { openedByPage } from '@/hazard/survey/opening'
import { surveyStore } from '@/hazard/survey/store'
import { consultation, knownConsultation, newConsultation } from '@/pages/application/consultation/parts/consultation'
import { reportForm, reportStore } from '@/pages/application/disasterreport/parts/reportForm'
import { logForm, logStore } from '@/pages/application/dutylog/parts/logForm'
import { forecastStore, warning } from '@/pages/application/forecastwarning/parts/warning'
import { article, articleStore } from '@/pages/application/fzknowledge/parts/article'
import { answer, answerStore, question, questionStore } from '@/pages/application/messageBoard/parts/board'
import { cracksOf, withCracks } from '@/pages/application/monitorinfo/parts/cracks'
import { newPatrolStore, sendBy } from '@/pages/application/monitorinfo/parts/patrol'
import { notice, noticeStore } from '@/pages/application/noticemessage/parts/notice'
import { danger, dangerStore } from '@/pages/application/qcqf/parts/danger'
import { documents, documentsStore } from '@/pages/application/qcqf/parts/documents'
import { household, householdStore } from '@/pages/application/qcqf/parts/household'
import type { HttpRequest, Query, Reply, Row } from '@/platform/types'
import { createForm, type Form } from '@/record/form/engine'
import { apart, sideBySide, type FormStore } from '@/record/form/store'
import type { FormTable } from '@/record/form/table'

type Ends = 'request lost' | 'answer lost' | 'refused'
const world = vi.hoisted(() => ({
  rows: [] as Row[],
  cracks: [] as Row[],
  ownKeys: false,
  /** What becomes of the next call that changes something, and how many go well before it. */
  fault: undefined as { after: number; ends: Ends } | undefined,
  end(): Ends | undefined {
    return this.fault && this.fault.after-- === 0 ? this.fault.ends : undefined
  },
  /** What went over the line in a save: it tells why one fails. */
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
    hazard: () => ({ token: 't' }),
  },
}))
vi.mock('@/platform/device', () => ({ device: { locate: async () => undefined } }))
vi.mock('@/platform/http', async (original) => ({
  ...(await original<object>()),
  http: {
    async request(sent: HttpRequest): Promise<Reply | undefined> {
      const body = typeof sent.data === 'string' ? JSON.parse(sent.data) : structuredClone(sent.data ?? {})
      const path = decodeURIComponent(sent.url)
      const changes = /\/(\w*Save|Audit[CH])/.test(path)
      const ends = changes && world.end()
      if (ends === 'request lost') return undefined
      const refusal = { type: 0, message: '系统繁忙', resultdata: null }
      const Result = ends === 'refused' ? refusal : changes ? world.take(path, body) : world.read(path)
      world.calls.push(`${path} -> ${JSON.stringify(Result)}`)
      if (ends === 'answer lost') return undefined
      const data = { Success: true, Result: structuredClone(Result) }
      return { statusCode: 200, data, header: {}, errMsg: 'request:ok', config: sent }
    },
  },
}))
vi.mock('@/pages/application/consultation/parts/messaging', () => ({
  importAccounts: async () => undefined,
  changing: async () => (world.end() ? { ok: false, message: '服务器没有应答' } : { ok: true, data: 'group' }),
}))

// ---- the small server
/** How it writes 2026-03-16 08:00:07. */
const WAYS: ((time: string) => string)[] = [
  (time) => time,
  (time) => time.replace(' ', 'T'),
  (time) => time.replace(/-0?/g, '/'),
  (time) => time.slice(0, 16),
  (time) => `${time.replace(' ', 'T')}.000`,
]
const taken = (resultdata: unknown) => ({ type: 1, resultdata })
/** A record by its key, or the list of all. */
const read = (key: string, path: string) =>
  /GetFormJson/.test(path)
    ? (world.rows.find((row) => [row.GUID, row.UNIFIEDCODE].includes(key)) ?? null)
    : { rows: world.rows, records: world.rows.length }
/** Changes the record of that key, or makes it, the newest first. */
function put(record: Row, KEY = 'GUID', key = String(record[KEY] || '')): string {
  const there = world.rows.find((row) => key && row[KEY] === key)
  if (there) Object.assign(there, record, { [KEY]: key })
  else world.rows.unshift({ ...record, [KEY]: world.ownKeys || !key ? `k${world.rows.length}` : key })
  return (there ?? world.rows[0]!)[KEY]
}

// ---- the pages
interface Page {
  /** `there`: the record, once it was saved. */
  open(there?: Row): [FormTable, FormStore]
  /** What he types, named as on the server. */
  fields: string[]
  begins?: Row
  /** A call that changes something, and one that reads; `key`: out of its address. */
  take?(body: Row, key: string, path: string): unknown
  read?(key: string, path: string): unknown
}
function decide(body: Row) {
  if (world.rows.length) return { type: 0, message: '已经审批', resultdata: null }
  world.rows.push({ ...body, GUID: 'r', SHYJ: body.OPTION })
  return taken('r')
}
const decided = { GUID: 'r', type: '3', UNIFIEDCODE: '1', DISASTERNAME: '青龙嘴' }
const widthsIn = (path: string) => world.rows.flatMap(({ values }) => values).filter(({ GUID }) => path.includes(GUID))
const sendPatrol = withCracks(sendBy(monitorRecordApi.addwaringHP), async () => expect.unreachable('whose it is'))

const pages: { [name: string]: Page } = {
  'disaster report': { open: () => [reportForm, reportStore()], fields: ['DANGECASETITLE', 'HAPPENPLACE'] },
  danger: {
    open: () => [danger, dangerStore('1')],
    fields: ['DANGECASETITLE', 'ALARMDETAIL'],
    take: (body) => taken(put(body, 'UNIFIEDCODE')),
  },
  'duty log': { open: () => [logForm, logStore], fields: ['DUTYNAME', 'WEATHER'] },
  notice: {
    open: () => [notice, noticeStore],
    fields: ['F_FullHead', 'F_AuthorName'],
    take: (body) => taken(put({ ...body, F_ReleaseTime: body.F_CreateDate }, 'F_NewsId')),
  },
  warning: { open: () => [warning, forecastStore], fields: ['DISASTERNAME', 'WARNINGCONTENT'] },
  article: { open: () => [article, articleStore], fields: ['TITLE', 'CONTEND'] },
  question: { open: () => [question, questionStore], fields: ['PROBLEMNAME', 'DESCRIBTION'] },
  answer: { open: () => [answer, answerStore('question')], fields: ['ANSWER'], read: () => world.rows },
  'patrol of cracks': {
    open: () => [
      { time: 'MONITORTIME', sections: [], checks: [] },
      newPatrolStore({ UNIFIEDCODE: '1' }, () => cracksOf('1') as Promise<Row>, sendPatrol),
    ],
    fields: ['REMARKS', 'WEATHER'],
    begins: { 'code.new': 'LF9', 'place.new': '斜坡后缘', 'width.new': '3', cracks: [{ id: 'new' }] },
    take({ MonitorRecordEntity, MonitorDataList, ...crack }, _, path) {
      if (!/SaveRelationForm/.test(path)) return taken(put({ ...MonitorRecordEntity, values: MonitorDataList }))
      world.cracks.push({ ...crack, GUID: `c${world.cracks.length}` })
      return taken(world.cracks.at(-1))
    },
    read(key, path) {
      if (/GetRealtion/.test(path)) return JSON.stringify(world.cracks)
      return /GetValue/.test(path) ? widthsIn(path) : read(key, path)
    },
  },
  documents: {
    open: (there) => [documents, documentsStore(there ? '1' : '')],
    fields: ['plan.ALARMTEL', 'work.RISKDUTYPHONE'],
    begins: { 'basic.UNIFIEDCODE': '1', 'plan.UNIFIEDCODE': '1' },
    take({ entity: plan, entity2: work }) {
      put({ ...sideBySide({ plan, work }), 'plan.GUID': 'a', 'work.GUID': 'b' }, 'plan.UNIFIEDCODE')
      return taken({ a: 'a', b: 'b' })
    },
    read(_, path) {
      if (/BASICINFO/.test(path)) return { UNIFIEDCODE: '1' }
      return world.rows[0] ? apart(world.rows[0], /WORKUNDER/.test(path) ? 'work' : 'plan') : null
    },
  },
  household: {
    open: (there) => [
      household,
      householdStore(there ? { data: JSON.stringify(there) } : { type: 'news', JBData: '{"UNIFIEDCODE":"1"}' }),
    ],
    fields: ['HOUSEHOLDERNAME', 'ADDRESS'],
    take: (body) => taken({ ...body, GUID: put(body) }),
    read: () => world.rows,
  },
  consultation: {
    open: (there) => [consultation, there ? knownConsultation(there.YJHSID, 'group') : newConsultation()],
    fields: ['HSNAME', 'REMARKS'],
    take: (body, key) => taken(put(body, 'YJHSID', key)),
    read: (key, path) => (/ById/.test(path) ? world.rows : read(key, path)),
  },
  survey: {
    open(there) {
      const source: Query = there ? { sjly: '3', sjlyid: there.F_DCXMID, UNIFIEDCODE: '1' } : { PROJECTID: 'p' }
      return [landslip, surveyStore(landslip, openedByPage(source, true), true)]
    },
    fields: ['TEAM', 'SURVEYHEADER'],
    begins: { UNIFIEDCODE: '1', DISASTERUNITNAME: '青龙嘴' },
    take(body, key) {
      if (!key && world.rows.length) return { type: 0, message: '统一编号重复！', resultdata: null }
      const GUID = world.ownKeys ? 'g' : body.GUID
      return taken(put({ ...body, GUID, SJLY: '3', SJLYID: 'k0', F_DCXMID: key }, 'F_DCXMID'))
    },
    read: (_, path) => (/BASICINFO/.test(path) ? taken(world.rows[0] ?? null) : (world.rows[0] ?? null)),
  },
  decision: {
    open: () => [decisionForm(decided), decisionStore(decided)],
    fields: ['OPTION'],
    begins: { ISTG: '通过' },
    take: decide,
  },
  'check on site': {
    open: () => [checkForm, checkStore({ ...decided, sjlyid: 's' }, true)],
    fields: ['OPTION'],
    begins: { ISTG: '通过' },
    take: decide,
    read: () => ({ 滑坡: world.rows.length ? [] : [{ GUID: 'r' }] }),
  },
}

// ---- what happens
type Step =
  | { does: 'types'; field: number; value: string }
  | { does: 'saves'; fault?: { after: number; ends: Ends } }
  | { does: 'closes' }
const ends = fc.constantFrom<Ends>('request lost', 'answer lost', 'answer lost', 'refused')
const fault = fc.option(fc.record({ after: fc.nat(1), ends }), { nil: undefined })
const value = fc.constantFrom('a', 'b')
const step = fc.oneof(
  { weight: 3, arbitrary: fc.record({ does: fc.constant('types'), field: fc.nat(1), value }) },
  { weight: 4, arbitrary: fc.record({ does: fc.constant('saves'), fault }) },
  { weight: 1, arbitrary: fc.record({ does: fc.constant('closes') }) },
) as fc.Arbitrary<Step>

async function play(page: Page, ownKeys: boolean, way: number, steps: readonly Step[]) {
  const inItsWay = (body: Row): Row =>
    JSON.parse(JSON.stringify(body).replace(/\d{4}-\d\d-\d\d \d\d:\d\d:\d\d/g, WAYS[way]!))
  const { take = (body: Row) => taken(put(body)) } = page
  const keyIn = (path: string) => /[?&]\w+=([^&]+)/.exec(path)?.[1] ?? ''
  Object.assign(world, { rows: [], cracks: [], ownKeys, fault: undefined })
  world.take = (path, body) => take(inItsWay(body), keyIn(path), path)
  world.read = (path) => (page.read ?? read)(keyIn(path), path)

  let form: Form
  /** What he has typed, as the phone keeps it. */
  let draft: { id: string; typed: string } | undefined
  /** Records that he has filed; he knows of each. */
  let filed = 0
  let isOver = false
  function keep() {
    const typed = form.typedSoFar()
    draft = typed && { id: form.id(), typed: JSON.stringify(typed) }
  }
  async function open(there?: Row) {
    vi.setSystemTime(Date.now() + 61_000)
    form = createForm(...page.open(there))
    await form.load(draft?.id ?? NewGuid())
    expect(form.state.value, 'it opens').toBe('ready')
    if (draft) await form.restore(JSON.parse(draft.typed), async () => expect.unreachable('nobody else has written'))
    else if (!there)
      Object.assign(form.record, page.begins, Object.fromEntries(page.fields.map((field) => [field, '0'])))
  }
  async function save(fault?: (Step & { does: 'saves' })['fault']) {
    vi.setSystemTime(Date.now() + 61_000)
    world.fault = fault && { ...fault }
    world.calls = []
    const isNew = form.opened.value.isNew
    const outcome = await form.save({ keep: async () => keep(), another: async () => !!++filed })
    const isGood = !world.fault || world.fault.after >= 0
    world.fault = undefined
    keep()
    const typed = Object.fromEntries(page.fields.map((field) => [field, form.record[field]]))
    const [there] = world.rows
    if (!outcome.ok && outcome.stands) {
      expect(there).not.toMatchObject(typed)
      expect(outcome.message, 'which one stands').toContain(`（${there!.OPTION}）`)
      return void (isOver = true)
    }
    const why = [JSON.stringify(outcome), 'The server was asked:', ...world.calls].join('\n')
    if (!outcome.ok)
      return void (isGood && expect.unreachable(`on a good line it is saved, and here it was not: ${why}`))
    if (isNew) filed++
    expect(there, `what was typed is there: ${why}`).toMatchObject(typed)
    expect(world.rows, 'each is there once').toHaveLength(filed)
    expect(world.cracks.length, 'and so is a new crack').toBeLessThanOrEqual(filed)
    const { onlyAdds } = page.open()[1]
    isOver = onlyAdds === 'one'
    draft = undefined
    // What can be changed stays open, and is saved again.
    if (onlyAdds === 'many') await open()
  }

  await open()
  for (const now of [...steps, { does: 'saves' } as Step]) {
    if (isOver) return
    if (now.does === 'types') form!.record[page.fields[now.field % page.fields.length]!] = now.value
    else if (now.does === 'saves') await save(now.fault)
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
  'whatever gets lost, a %s gets through, and is there once',
  async (_, page) => {
    const steps = fc.array(step, { minLength: 2, maxLength: 8 })
    await fc.assert(
      fc.asyncProperty(fc.boolean(), fc.nat(WAYS.length - 1), steps, (ownKeys, way, steps) =>
        play(page, ownKeys, way, steps),
      ),
      { seed, numRuns },
    )
  },
  600_000,
)
