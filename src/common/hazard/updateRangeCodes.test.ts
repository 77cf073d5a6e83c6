import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import { fillPhone } from '@/platform/kept.full'
import type { Row } from '@/platform/types'
import { updatePendingRangeCodes, saveAndUpdateRangeCodes } from './updateRangeCodes'

/**
 * `failsAt`: index of the call at which the network fails; the first call has index 0. `arrives`: whether that call
 * still reaches the server, so that only its response is lost.
 */
const network = { calls: 0, failsAt: -1, arrives: false, isDown: false, onCall: () => {} }
const server = { codes: ['old'], ranges: [] as Row[] }

const mockCall = vi.hoisted(
  () =>
    (act: (...args: never[]) => unknown) =>
    (...args: unknown[]) =>
      reply(act, args),
)
async function reply(act: (...args: never[]) => unknown, args: unknown[]) {
  network.onCall()
  const fails = network.calls++ === network.failsAt
  const resultdata = network.isDown || (fails && !network.arrives) ? undefined : act(...(args as never[]))
  network.isDown ||= fails
  return network.isDown ? undefined : { Success: true, Result: { type: 1, resultdata } }
}
vi.mock('./hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: {
    GetEntityByUNIFIEDCODE: mockCall((_: string, code: string) =>
      // For an unknown code, some servers return '' in place of `null`.
      server.codes.includes(code) ? { DISASTERNAME: '白果滑坡', DISASTERTYPE: '滑坡', SJLY: '3' } : '',
    ),
  },
}))
vi.mock('./rangeApi', () => {
  const table = (key: string) => ({
    read: mockCall((_: string, layer: string, source: string) =>
      server.ranges.filter(
        (range) => key in range && range.LAYERID === layer && [range.SUBCODE, range.SJLYID].includes(source),
      ),
    ),
    save: mockCall((_: string, name: string, range: Row) =>
      Object.assign(
        server.ranges.find((one) => one[key] === name)!,
        range,
      ),
    ),
  })
  const [history, own] = [table('GUID'), table('SPATIALID')]
  const [GetHistoryLayer, SaveFormSH, GetLayer, SaveEntity] = [history.read, history.save, own.read, own.save]
  return { rangeApi: { GetHistoryLayer, SaveFormSH, GetLayer, SaveEntity } }
})
vi.mock('@/common/script/session', () => ({
  session: { mode: 'online', isOpen: () => true, userId: () => 'a', hazardCredentials: () => ({ token: 'x' }) },
}))
vi.mock('@/platform/messages', () => ({ messages: {} }))

const LAYERID = '24579016-d177-4429-b63d-97b10365a13b'
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // No two changes of a code have the same time.
  let time = Date.now()
  vi.spyOn(Date, 'now').mockImplementation(() => time++)
  Object.assign(network, { calls: 0, failsAt: -1, isDown: false, onCall: () => {} })
  server.codes = ['old']
  server.ranges = [
    { GUID: 'drawn', LAYERID, BOUNDARY: '[1]', SUBCODE: 'old', SJLY: '3', SJLYID: 'old' },
    { GUID: 'of a patrol', LAYERID, BOUNDARY: '[2]', SUBCODE: 'old', SJLY: '2', SJLYID: 'patrol' },
    { SPATIALID: 'approved', LAYERID, BOUNDARY: '[3]', SUBCODE: 'old' },
  ]
  await kept.clear('')
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const changeCode = (from: string, to: string) =>
  saveAndUpdateRangeCodes(from, to, async () => {
    const response = await reply(() => (server.codes = server.codes.map((code) => (code === from ? to : code))), [])
    return response ? { ok: true } : { ok: false, noResponse: 'sent' }
  })
const codes = () => server.ranges.map(({ SUBCODE, SJLYID }) => [SUBCODE, SJLYID])
const expectedCodes = (code: string) => [
  [code, code],
  [code, 'patrol'],
  [code, undefined],
]

test('if a point gets a new code, its drawn ranges get the same code, even if the network fails during any call', async () => {
  for (const arrives of [true, false])
    // Call 0 saves the survey. If that call doesn't reach the server, the point keeps its code, and no range has to
    // change. So skip call 0 in this case.
    for (let failsAt = arrives ? 0 : 1; failsAt < 12; failsAt++) {
      const [ranges, points] = [structuredClone(server.ranges), server.codes]
      Object.assign(network, { calls: 0, failsAt, arrives, isDown: false })
      await changeCode('old', 'new')
      await updatePendingRangeCodes()
      expect(network.isDown).toBe(true)
      network.isDown = false
      await updatePendingRangeCodes()
      expect(codes()).toEqual(expectedCodes('new'))
      expect(await kept.keys()).toEqual([])
      Object.assign(server, { ranges, codes: points })
    }
})

test('on a full phone, the ranges of a point still get its new code after a lost response', async () => {
  const makeRoom = fillPhone()
  Object.assign(network, { failsAt: 0, arrives: true })
  await changeCode('old', 'new')
  await updatePendingRangeCodes()
  network.isDown = false
  await updatePendingRangeCodes()
  expect(codes()).toEqual(expectedCodes('new'))
  makeRoom()
})

test('if the code of a point changes twice, its drawn ranges get the newest code', async () => {
  Object.assign(network, { failsAt: 0, arrives: true })
  await changeCode('old', 'new')
  await updatePendingRangeCodes()
  network.isDown = false
  await changeCode('new', 'newest')
  await updatePendingRangeCodes()
  expect(codes()).toEqual(expectedCodes('newest'))
})

test('if the user gives a point its old code back while its drawn ranges get the new one, they get the old code back, too', async () => {
  let changingBack: Promise<unknown> | undefined
  network.onCall = () => {
    if (server.ranges[0]!.SUBCODE === 'new') changingBack ??= changeCode('new', 'old')
  }
  await changeCode('old', 'new')
  await updatePendingRangeCodes()
  await changingBack
  await updatePendingRangeCodes()
  expect(codes()).toEqual(expectedCodes('old'))
  expect(await kept.keys()).toEqual([])
})

test.each([{ ok: false }, { ok: false, noResponse: 'sent' }])(
  'if the code of a point changes twice and the server refuses the second change (%j), its drawn ranges get the first new code',
  async (outcome) => {
    server.codes = ['old', 'of another point']
    Object.assign(network, { failsAt: 0, arrives: true })
    await changeCode('old', 'new')
    await updatePendingRangeCodes()
    network.isDown = false
    await saveAndUpdateRangeCodes('new', 'of another point', async () => outcome)
    await updatePendingRangeCodes()
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 11 * 60_000)
    await updatePendingRangeCodes()
    expect(codes()).toEqual(expectedCodes('new'))
    expect(await kept.keys()).toEqual([])
  },
)

test('if the phone closes the app after the second change of a code has arrived, the drawn ranges still get the newest code', async () => {
  network.failsAt = 1
  await changeCode('old', 'new')
  await updatePendingRangeCodes()
  network.isDown = false
  await new Promise<void>((arrived) => {
    void saveAndUpdateRangeCodes('new', 'newest', () => {
      server.codes = ['newest']
      arrived()
      return new Promise<{ ok: boolean }>(() => {})
    })
  })
  await updatePendingRangeCodes()
  expect(codes()).toEqual(expectedCodes('newest'))
})

test('if the server refuses the new code of a point or another point has it, the drawn ranges keep the old code', async () => {
  await saveAndUpdateRangeCodes('old', 'new', async () => ({ ok: false }))
  await updatePendingRangeCodes()
  expect(codes()).toEqual(expectedCodes('old'))
  server.codes = ['old', 'new']
  await saveAndUpdateRangeCodes('old', 'new', async () => ({ ok: true }))
  await updatePendingRangeCodes()
  expect(codes()).toEqual(expectedCodes('old'))
  expect(await kept.keys()).toEqual([])
})

test('if the server lists a point neither under its old nor under its new code, its drawn ranges keep the old code', async () => {
  server.codes = []
  await saveAndUpdateRangeCodes('old', 'new', async () => ({ ok: true }))
  await updatePendingRangeCodes()
  expect(codes()).toEqual(expectedCodes('old'))
})
