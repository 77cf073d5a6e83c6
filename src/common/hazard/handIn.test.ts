import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { hazardApi } from './hazardApi'
import { handIn, handInRecord, refusedOnes, sendOwed } from './handIn'

/** The network goes with this call: before it arrives, or before its answer does. */
let lost: [call: string, 'before' | 'after'] | undefined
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
let person = 'a'

const hear = vi.hoisted(() => (call: string, act: () => object) => () => reply(call, act))
async function reply(call: string, act: () => object) {
  const goes = lost?.[0] === call && lost[1]
  if (goes === 'before') isDown = true
  const answer = isDown ? undefined : act()
  if (goes) [isDown, lost] = [true, undefined]
  return isDown ? undefined : { Success: true, Result: answer }
}
vi.mock('@/common/script/user', () => ({
  user: {
    GetDetail: hear('record', () => ({ ...server, TASKGUID: 't' })),
    getTaskDataSet: hear('task', () => ({ 任务下达: [{ STATUS: server.STATUS }] })),
  },
}))
vi.mock('./hazardApi', () => ({
  hazardApi: {
    getBuzinesGuid: hear('flow', () => ({ type: server.approvals && 1 })),
    GetFlowList: hear('decisions', () => ({ rows: Array(server.decisions).fill({ SHRESULT: '2' }) })),
  },
}))
/** What was declared, and the point that has its code. */
let declared: Row = {}
let known: Row | null = null
vi.mock('./hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: { GetEntityByUNIFIEDCODE: hear('point', () => ({ resultdata: known })) },
}))
vi.mock('./screenApi', () => ({
  screenApi: {
    GetFormData: hear('declaration', () => ({
      AUDITSTATUS: server.AUDITSTATUS,
      DISASTERUNITNAME: '滑坡',
      ...declared,
    })),
    SubmitEntity: hear('submit', () => ({ type: (server.STATUS = '已巡查') && 1 })),
    CommitSH: hear('commit', () => {
      if (server.refuses) return { type: 0, message: server.refuses }
      server.AUDITSTATUS = '3'
      server.approvals++
      return { type: 1 }
    }),
  },
}))
vi.mock('@/common/script/session', () => ({
  session: { mode: 'online', isOpen: () => true, userId: () => person, hazard: () => ({ token: 'x' }) },
}))

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  Object.assign(server, fresh)
  ;[lost, isDown, person, declared, known] = [undefined, false, 'a', {}, null]
  await kept.clear('')
})
afterEach(() => void vi.useRealTimers())
/** As the next start of the app does, with a network. */
async function later() {
  await sendOwed()
  isDown = false
  await sendOwed()
}

const UNKNOWN = { ok: false, silence: 'sent' }
const FOLLOWS = { ok: true, left: expect.any(String) }
test.each([
  ['everything is answered', undefined, { ok: true }, 1],
  ['the record does not arrive: its person hands it in again', ['submit', 'before'], UNKNOWN, 0],
  ['the record arrives without an answer', ['submit', 'after'], UNKNOWN, 1],
  ['the declaration does not arrive', ['commit', 'before'], FOLLOWS, 1],
  ['the declaration arrives without an answer', ['commit', 'after'], FOLLOWS, 1],
] as const)('%s', async (_, goes, told, approvals) => {
  lost = goes as typeof lost
  expect(await handIn('r', 'd')).toMatchObject(told)
  await later()
  expect(server.approvals).toBe(approvals)
  if (!approvals) expect(await handIn('r', 'd')).toEqual({ ok: true })
  expect(server.approvals).toBe(1)
  expect(await kept.keys()).toEqual([])
})

test.each([
  ['all levels have agreed meanwhile', { AUDITSTATUS: '1', approvals: 1 }, 'a', 1],
  ['the patrol declares nothing any more', { DECLAREGUID: '' }, 'a', 0],
  ['somebody else holds the phone', {}, 'b', 0],
  ['it was refused before, and is handed in anew', { AUDITSTATUS: '2', approvals: 1 }, 'a', 2],
])('a declaration is owed: %s', async (_, now, who, approvals) => {
  lost = ['commit', 'before']
  await handIn('r', 'd')
  await sendOwed()
  Object.assign(server, now)
  person = who
  await later()
  expect(server.approvals).toBe(approvals)
})

test('a declaration that went in unheard and was refused by its approval is not sent a second time', async () => {
  lost = ['commit', 'after']
  await handIn('r', 'd')
  Object.assign(server, { AUDITSTATUS: '2', decisions: 1 })
  await later()
  expect(server.approvals).toBe(1)
  // Whoever hands it in now knows of the refusal.
  expect(await handIn('r', 'd')).toEqual({ ok: true })
  expect(server.approvals).toBe(2)
})

test('decisions that could not be read say nothing of a declaration that never arrived', async () => {
  Object.assign(server, { AUDITSTATUS: '2', approvals: 1, decisions: 1 })
  vi.spyOn(hazardApi, 'GetFlowList').mockResolvedValueOnce({ Success: false } as never)
  lost = ['commit', 'before']
  await handIn('r', 'd')
  await later()
  expect(server.approvals).toBe(2)
})

test('what an approval has already is not handed in a second time', async () => {
  Object.assign(server, { AUDITSTATUS: '1', approvals: 1 })
  expect(await handInRecord('r')).toEqual({ ok: true })
  expect(server).toMatchObject({ approvals: 1, STATUS: '待巡查' })
})

test('a refused declaration waits for its person', async () => {
  server.refuses = '没有审批人'
  expect(await handIn('r', 'd')).toEqual({ ok: false, message: '没有审批人' })
  server.refuses = ''
  await later()
  expect(server.approvals).toBe(0)
  expect(await refusedOnes()).toMatchObject([{ record: 'r', declaration: 'd', name: '滑坡', refused: '没有审批人' }])
  expect(await handIn('r', 'd')).toEqual({ ok: true })
  expect(await refusedOnes()).toEqual([])
})

test.each([
  ['a change', '2', 'd', true, 1],
  ['a new point, of which nothing was asked', '0', 'd', true, 1],
  ['no change, though something was declared before', '1', 'd', true, 0],
  ['no change', '1', '', true, 0],
  ['a change that nobody has declared yet', '2', '', false, 0],
  ['a write-off whose declaration still says a change', '3', 'd', false, 0],
])('from a list: %s', async (_, ISYHDCHANGE, DECLAREGUID, ok, approvals) => {
  Object.assign(server, { ISYHDCHANGE, DECLAREGUID })
  expect(await handInRecord('r')).toMatchObject({ ok })
  expect(server.approvals).toBe(approvals)
})

test.each([
  ['whose code nobody has', {}, null, 1],
  ['that is known, and was declared with another name and place', {}, { DISASTERNAME: '老滑坡', LONGITUDE: '104' }, 0],
  ['that was written off by mistake before', { STATETYPE: 'D' }, null, 0],
])('from a list, without a change: a point %s', async (_, more, there, approvals) => {
  Object.assign(server, { ISYHDCHANGE: '1' })
  declared = { UNIFIEDCODE: 'c', LONGITUDE: '103', ...more }
  known = there
  await handInRecord('r')
  expect(server.approvals).toBe(approvals)
})

test('from a list: whatever else speaks against it knows what it declares', async () => {
  const against = async ({ ISYHDCHANGE }: Row, declared?: Row | null) => `${ISYHDCHANGE} ${declared?.DISASTERUNITNAME}`
  expect(await handInRecord('r', against)).toMatchObject({ ok: false, message: '2 滑坡' })
  expect(server.STATUS).toBe('待巡查')
})
