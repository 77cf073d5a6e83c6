import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { runInWriteQueue } from '@/common/script/db/localRecords'
import { database } from '@/platform/db'
import { kept } from '@/platform/kept'
import { fillPhone } from '@/platform/kept.full'
import type { Row } from '@/platform/types'
import { hazardApi } from './hazardApi'
import {
  readForSubmission,
  submitPatrol,
  submitPatrolByKey,
  findRefusedDeclarations,
  retryPendingSubmissions,
} from './submitPatrol'

/**
 * The call during which the network fails. 'before': the call doesn't reach the server. 'after': only its response is
 * lost.
 */
let failure: [call: string, 'before' | 'after'] | undefined
let isDown = false
const fresh = {
  ISYHDCHANGE: '2',
  DECLAREGUID: 'd',
  STATUS: '待巡查',
  AUDITSTATUS: '0',
  approvals: 0,
  refuses: '',
  decisions: 0,
}
const server = { ...fresh }
let userId = 'a'

const mockCall = vi.hoisted(() => (call: string, act: () => object) => () => reply(call, act))
async function reply(call: string, act: () => object) {
  const failsWhen = failure?.[0] === call && failure[1]
  if (failsWhen === 'before') isDown = true
  const result = isDown ? undefined : act()
  if (failsWhen) [isDown, failure] = [true, undefined]
  return isDown ? undefined : { Success: true, Result: result }
}
vi.mock('@/common/script/user', () => ({
  user: {
    GetDetail: mockCall('record', () => ({ ...server, TASKGUID: 't' })),
    getTaskDataSet: mockCall('task', () => ({ 任务下达: [{ STATUS: server.STATUS }] })),
  },
}))
vi.mock('./hazardApi', () => ({
  hazardApi: {
    getBuzinesGuid: mockCall('flow', () => ({ type: server.approvals && 1 })),
    GetFlowList: mockCall('decisions', () => ({ rows: Array(server.decisions).fill({ SHRESULT: '2' }) })),
  },
}))
/**
 * `declaration`: fields of the patrol's declaration. `knownPoint`: the point that already has the code of the
 * declaration.
 */
let declaration: Row = {}
let knownPoint: Row | null = null
vi.mock('./hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: { GetEntityByUNIFIEDCODE: mockCall('point', () => ({ resultdata: knownPoint })) },
}))
vi.mock('./screenApi', () => ({
  screenApi: {
    GetFormData: mockCall('declaration', () => ({
      AUDITSTATUS: server.AUDITSTATUS,
      DISASTERUNITNAME: '滑坡',
      ...declaration,
    })),
    SubmitEntity: mockCall('submit', () => ({ type: (server.STATUS = '已巡查') && 1 })),
    CommitSH: mockCall('commit', () => {
      if (server.refuses) return { type: 0, message: server.refuses }
      server.AUDITSTATUS = '3'
      server.approvals++
      return { type: 1 }
    }),
  },
}))
vi.mock('@/platform/db', async () => ({ database: await (await import('@/platform/db.memory')).openMemoryDatabase() }))
vi.mock('@/common/script/session', () => ({
  session: { mode: 'online', isOpen: () => true, userId: () => userId, hazardCredentials: () => ({ token: 'x' }) },
}))

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  Object.assign(server, fresh)
  ;[failure, isDown, userId, declaration, knownPoint] = [undefined, false, 'a', {}, null]
  await kept.clear('')
})
afterEach(() => void vi.useRealTimers())
/** Simulates that the app restarts and then goes online. Both times, the app retries the pending submissions. */
async function restartOnline() {
  await retryPendingSubmissions()
  isDown = false
  await retryPendingSubmissions()
}

const UNCONFIRMED = { ok: false, noResponse: 'sent' }
const SENT_LATER = { ok: true, todo: expect.any(String) }
test.each([
  ['a patrol is submitted with its declaration', undefined, { ok: true }, 1],
  ['if a patrol did not reach the server, the user can submit it again', ['submit', 'before'], UNCONFIRMED, 0],
  [
    'if the server received the patrol but the response was lost, the app sends the declaration later',
    ['submit', 'after'],
    UNCONFIRMED,
    1,
  ],
  ['if a declaration did not reach the server, the app sends it later', ['commit', 'before'], SENT_LATER, 1],
  [
    'if a declaration reached the server but the response was lost, the app does not send it again',
    ['commit', 'after'],
    SENT_LATER,
    1,
  ],
] as const)('%s', async (_, fails, expected, approvals) => {
  failure = fails as typeof failure
  expect(await submitPatrol('r', 'd')).toMatchObject(expected)
  await restartOnline()
  expect(server.approvals).toBe(approvals)
  if (!approvals) expect(await submitPatrol('r', 'd')).toEqual({ ok: true })
  expect(server.approvals).toBe(1)
  expect(await kept.keys()).toEqual([])
})

test('on a full phone, a patrol is submitted only if the phone can store a note about its declaration', async () => {
  let makeRoom = fillPhone(true)
  expect(await submitPatrol('r', 'd')).toEqual({ ok: false, message: '手机存储空间不足，请清理后重试' })
  expect(server).toMatchObject({ STATUS: '待巡查', approvals: 0 })
  makeRoom()

  makeRoom = fillPhone()
  failure = ['commit', 'before']
  expect(await submitPatrol('r', 'd')).toMatchObject(SENT_LATER)
  await restartOnline()
  expect(server.approvals).toBe(1)
  makeRoom()
})

test.each([
  [
    'if a pending declaration was approved meanwhile, the app does not send it again',
    { AUDITSTATUS: '1', approvals: 1 },
    'a',
    1,
  ],
  [
    'if a patrol no longer has a declaration, the app does not send the earlier declaration',
    { DECLAREGUID: '' },
    'a',
    0,
  ],
  ['if another user is signed in, the app does not send the pending declaration', {}, 'b', 0],
  [
    'if an earlier approval refused a pending declaration, the app still sends it',
    { AUDITSTATUS: '2', approvals: 1 },
    'a',
    2,
  ],
])('%s', async (_, change, nextUser, approvals) => {
  failure = ['commit', 'before']
  await submitPatrol('r', 'd')
  await retryPendingSubmissions()
  Object.assign(server, change)
  userId = nextUser
  await restartOnline()
  expect(server.approvals).toBe(approvals)
})

test('if the approval has refused an unconfirmed declaration, the app does not send the declaration again by itself', async () => {
  failure = ['commit', 'after']
  await submitPatrol('r', 'd')
  Object.assign(server, { AUDITSTATUS: '2', decisions: 1 })
  await restartOnline()
  expect(server.approvals).toBe(1)
  // The app has told the user about the refusal. If the user then submits the patrol again, the app sends the
  // declaration again, too.
  expect(await submitPatrol('r', 'd')).toEqual({ ok: true })
  expect(server.approvals).toBe(2)
})

test('if the server is too busy to return the decisions on a declaration, the app sends the declaration later', async () => {
  const busy = { code: 500, success: false, msg: '系统繁忙' }
  vi.spyOn(hazardApi, 'GetFlowList').mockResolvedValueOnce(busy as never)
  expect(await submitPatrol('r', 'd')).toMatchObject({ ok: true, todo: expect.stringContaining('自动送审') })
  expect(server.approvals).toBe(0)
  await restartOnline()
  expect(server.approvals).toBe(1)
})

test("if a declaration did not reach the server, the app sends it later, even if the decisions on it can't be read", async () => {
  Object.assign(server, { AUDITSTATUS: '2', approvals: 1, decisions: 1 })
  vi.spyOn(hazardApi, 'GetFlowList').mockResolvedValueOnce({ Success: false } as never)
  failure = ['commit', 'before']
  await submitPatrol('r', 'd')
  await restartOnline()
  expect(server.approvals).toBe(2)
})

test('if the declaration of a patrol is already approved, the app does not submit the patrol', async () => {
  Object.assign(server, { AUDITSTATUS: '1', approvals: 1 })
  expect(await submitPatrolByKey('r')).toEqual({ ok: true })
  expect(server).toMatchObject({ approvals: 1, STATUS: '待巡查' })
})

test('if a colleague submits a patrol while its last part is being saved slowly, the app does not submit it again', async () => {
  const reading = (await readForSubmission('r', 'd'))!
  expect(reading).toMatchObject({ state: 'open' })
  Object.assign(server, { AUDITSTATUS: '3', approvals: 1 })
  expect(await submitPatrol('r', 'd', { ...reading, at: reading.at - 10_000 })).toEqual({ ok: true })
  expect(server).toMatchObject({ approvals: 1, STATUS: '待巡查' })
})

test('if a retry sends a declaration while the patrol is being saved again, the app does not send it a second time', async () => {
  failure = ['commit', 'before']
  await submitPatrol('r', 'd')
  await retryPendingSubmissions()
  isDown = false
  const reading = await readForSubmission('r', 'd')
  await retryPendingSubmissions()
  expect(await submitPatrol('r', 'd', reading)).toEqual({ ok: true })
  expect(server.approvals).toBe(1)
})

test('if the server refused a declaration, the app sends it again only when the user resubmits the patrol', async () => {
  server.refuses = '没有审批人'
  expect(await submitPatrol('r', 'd')).toEqual({ ok: false, message: '没有审批人' })
  server.refuses = ''
  await restartOnline()
  expect(server.approvals).toBe(0)
  expect(await findRefusedDeclarations()).toMatchObject([
    { record: 'r', declaration: 'd', name: '滑坡', refused: '没有审批人' },
  ])
  expect(await submitPatrol('r', 'd')).toEqual({ ok: true })
  expect(await findRefusedDeclarations()).toEqual([])
})

test.each(['decisions', 'commit'])(
  'if the user submits a refused declaration again and the request "%s" gets no response, the app sends the declaration later',
  async (call) => {
    server.refuses = '没有审批人'
    await submitPatrol('r', 'd')
    server.refuses = ''
    failure = [call, 'before']
    expect(await submitPatrol('r', 'd')).toMatchObject(SENT_LATER)
    await restartOnline()
    expect(server.approvals).toBe(1)
    expect(await kept.keys()).toEqual([])
  },
)

test('if a colleague has sent a refused declaration and the approval has refused it, the app does not send it again by itself', async () => {
  server.refuses = '没有审批人'
  await submitPatrol('r', 'd')
  failure = ['decisions', 'before']
  expect(await submitPatrol('r', 'd')).toMatchObject(SENT_LATER)
  Object.assign(server, { refuses: '', AUDITSTATUS: '2', approvals: 1, decisions: 1 })
  await restartOnline()
  expect(server.approvals).toBe(1)
})

test.each([
  ['if a patrol found a change, it is submitted with its declaration', '2', 'd', true, 1],
  [
    'if a patrol reports a new point, it is submitted with its declaration, even if the user chose no result',
    '0',
    'd',
    true,
    1,
  ],
  ['if a patrol found no change, it is submitted without its earlier declaration', '1', 'd', true, 0],
  ['if a patrol found no change, it can be submitted without a declaration', '1', '', true, 0],
  ['if a patrol found a change but has no declaration, it is not submitted', '2', '', false, 0],
  [
    'if a patrol writes off its point but its declaration asks for a change, the patrol is not submitted',
    '3',
    'd',
    false,
    0,
  ],
])('%s', async (_, ISYHDCHANGE, DECLAREGUID, ok, approvals) => {
  Object.assign(server, { ISYHDCHANGE, DECLAREGUID })
  expect(await submitPatrolByKey('r')).toMatchObject({ ok })
  expect(server.approvals).toBe(approvals)
})

test.each([
  ['if a patrol found no change but its declaration reports a new point, the declaration is sent', {}, null, 1],
  [
    'if a patrol of a known point found no change, its declaration is not sent, even if it has another name for the point',
    {},
    { DISASTERNAME: '老滑坡', LONGITUDE: '104' },
    0,
  ],
  [
    'if a patrol found no change but its declaration asks for a write-off, the declaration is not sent',
    { STATETYPE: 'D' },
    null,
    0,
  ],
])('%s', async (_, fields, existing, approvals) => {
  Object.assign(server, { ISYHDCHANGE: '1' })
  declaration = { UNIFIEDCODE: 'c', LONGITUDE: '103', ...fields }
  knownPoint = existing
  await submitPatrolByKey('r')
  expect(server.approvals).toBe(approvals)
})

test('if the function `additionalCheck` returns a message, the patrol is not submitted', async () => {
  const additionalCheck = async ({ ISYHDCHANGE }: Row, declared?: Row | null) =>
    `${ISYHDCHANGE} ${declared?.DISASTERUNITNAME}`
  expect(await submitPatrolByKey('r', additionalCheck)).toMatchObject({ ok: false, message: '2 滑坡' })
  expect(server.STATUS).toBe('待巡查')
})

test.each([
  ['when the server has received it', undefined],
  ['even if its submission got no response and the app later sends only the declaration', ['submit', 'after']],
] as const)('the phone marks the task of a patrol as done %s', async (_, fails) => {
  for (const sql of [
    'drop table if exists tbl_task_assignment',
    'drop table if exists tbl_xc_record',
    `create table tbl_task_assignment as select 't' as GUID, '待巡查' as STATUS, '2' as ISUPLOAD`,
    `create table tbl_xc_record as select 'r' as GUID, 't' as TASKGUID`,
  ])
    await database.run({ sql })
  failure = fails as typeof failure
  // The save of the patrol updates the local copy, and takes longer than the submission.
  let endSave = () => {}
  void runInWriteQueue(async () => {
    await new Promise<void>((resolve) => (endSave = resolve))
    await database.run({ sql: `update tbl_task_assignment set STATUS = '待巡查'` })
  })
  await submitPatrol('r', 'd')
  await restartOnline()
  endSave()
  await runInWriteQueue(() => undefined)
  expect(await database.run({ sql: 'select STATUS from tbl_task_assignment' })).toMatchObject({
    rows: [{ STATUS: '已巡查' }],
  })
})
