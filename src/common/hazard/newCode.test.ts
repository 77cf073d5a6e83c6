import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { moveRanges, withRanges } from './newCode'

/** The network goes with this call, before it arrives or before its answer does. */
const network = { calls: 0, lost: -1, arrives: false, isDown: false }
const server = { codes: ['old'], ranges: [] as Row[] }

const call = vi.hoisted(
  () =>
    (act: (...given: never[]) => unknown) =>
    (...given: unknown[]) =>
      reply(act, given),
)
async function reply(act: (...given: never[]) => unknown, given: unknown[]) {
  const goes = network.calls++ === network.lost
  const resultdata = network.isDown || (goes && !network.arrives) ? undefined : act(...(given as never[]))
  network.isDown ||= goes
  return network.isDown ? undefined : { Success: true, Result: { type: 1, resultdata } }
}
vi.mock('./hazardBasicInfoApi', () => ({
  hazardBasicInfoApi: {
    GetEntityByUNIFIEDCODE: call((_: string, code: string) =>
      server.codes.includes(code) ? { DISASTERNAME: '白果滑坡', DISASTERTYPE: '滑坡', SJLY: '3' } : null,
    ),
  },
}))
vi.mock('./rangeApi', () => {
  const table = (key: string) => ({
    read: call((_: string, layer: string, source: string) =>
      server.ranges.filter(
        (range) => key in range && range.LAYERID === layer && [range.SUBCODE, range.SJLYID].includes(source),
      ),
    ),
    save: call((_: string, name: string, range: Row) =>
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
  session: { mode: 'online', isOpen: () => true, userId: () => 'a', hazard: () => ({ token: 'x' }) },
}))
vi.mock('@/platform/messages', () => ({ messages: {} }))

const LAYERID = '24579016-d177-4429-b63d-97b10365a13b'
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  Object.assign(network, { calls: 0, lost: -1, isDown: false })
  server.codes = ['old']
  server.ranges = [
    { GUID: 'drawn', LAYERID, BOUNDARY: '[1]', SUBCODE: 'old', SJLY: '3', SJLYID: 'old' },
    { GUID: 'of a patrol', LAYERID, BOUNDARY: '[2]', SUBCODE: 'old', SJLY: '2', SJLYID: 'patrol' },
    { SPATIALID: 'approved', LAYERID, BOUNDARY: '[3]', SUBCODE: 'old' },
  ]
  await kept.clear('')
})
afterEach(() => vi.useRealTimers())

const rename = (from: string, to: string) =>
  withRanges(from, to, async () => {
    const answer = await reply(() => (server.codes = server.codes.map((code) => (code === from ? to : code))), [])
    return answer ? { ok: true } : { ok: false, silence: 'sent' }
  })
const codes = () => server.ranges.map(({ SUBCODE, SJLYID }) => [SUBCODE, SJLYID])
const at = (code: string) => [
  [code, code],
  [code, 'patrol'],
  [code, undefined],
]

test('ranges follow their point, wherever the network goes', async () => {
  for (const arrives of [true, false])
    // 0 is the survey itself, which its person saves again.
    for (let lost = arrives ? 0 : 1; lost < 12; lost++) {
      const [ranges, points] = [structuredClone(server.ranges), server.codes]
      Object.assign(network, { calls: 0, lost, arrives, isDown: false })
      await rename('old', 'new')
      await moveRanges()
      expect(network.isDown).toBe(true)
      network.isDown = false
      await moveRanges()
      expect(codes()).toEqual(at('new'))
      expect(await kept.keys()).toEqual([])
      Object.assign(server, { ranges, codes: points })
    }
})

test('they catch up with a code that has changed twice', async () => {
  Object.assign(network, { lost: 0, arrives: true })
  await rename('old', 'new')
  await moveRanges()
  network.isDown = false
  await rename('new', 'newest')
  await moveRanges()
  expect(codes()).toEqual(at('newest'))
})

test('they stay while the point keeps its code, and with whoever has it by now', async () => {
  await withRanges('old', 'new', async () => ({ ok: false }))
  await moveRanges()
  expect(codes()).toEqual(at('old'))
  server.codes = ['old', 'new']
  await withRanges('old', 'new', async () => ({ ok: true }))
  await moveRanges()
  expect(codes()).toEqual(at('old'))
  expect(await kept.keys()).toEqual([])
})
