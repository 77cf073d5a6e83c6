import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { kept } from '@/platform/kept'
import type { Fix } from '@/platform/types'
import { streetText, hoursText, gapText, offerKept, trackRecorder } from './track'

const texts = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => texts.get(key) ?? null,
  setItem: (key: string, text: string) => texts.set(key, text),
  removeItem: (key: string) => texts.delete(key),
})

let at: Fix | undefined
const release = vi.fn()
const onGap = vi.fn()
const device = {
  awake: () => release,
  locate: async () => at,
  addressOf: async (): Promise<Fix['address']> => [
    ['city', '成都市'],
    ['street', '一环路'],
  ],
}
const recorder = (person = 'a') => trackRecorder({ name: 'test', person, device, onGap })
const place = (latitude: number) => (at = { latitude, longitude: 103, accuracy: 5 })

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  await kept.clear('')
  vi.clearAllMocks()
})
afterEach(() => vi.useRealTimers())

it('writes times and addresses', () => {
  expect([59_999, 60_000, 3_599_000, 3_600_000].map(hoursText)).toEqual([
    '00:00:59',
    '00:01:00',
    '00:59:59',
    '01:00:00',
  ])
  expect([gapText(65_000), gapText(3_600_000)]).toEqual(['1分5秒', '1小时'])
  expect(
    streetText([
      ['streetNum', '8号'],
      ['province', '四川省'],
      ['city', '成都市'],
    ]),
  ).toBe('成都市8号')
  expect(streetText(undefined)).toBe('')
})

it('keeps each new position and its own subject', async () => {
  const r = recorder()
  at = undefined
  r.start('P1')
  await vi.advanceTimersByTimeAsync(0)
  expect(r.state).toMatchObject({ recording: true, waiting: true })
  place(30)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(r.state.waiting).toBe(false)
  r.start('P2')
  place(31)
  await vi.advanceTimersByTimeAsync(5000)
  at = undefined
  await vi.advanceTimersByTimeAsync(5000)
  expect(r.state).toEqual({ recording: true, elapsed: '00:00:20', waiting: true })
  const track = r.stop()!
  expect(track.points.map((p) => p.latitude)).toEqual([30, 31])
  expect(track).toMatchObject({ subject: 'P1', startAddress: '成都市一环路', endAddress: '成都市一环路' })
  expect(track.endTime - track.startTime).toBe(20_000)
  expect(release).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(track.points).toHaveLength(2)
})

it('tells how long no position came', async () => {
  place(30)
  const r = recorder()
  r.start()
  await vi.advanceTimersByTimeAsync(0)
  vi.setSystemTime(Date.now() + 300_000)
  await vi.advanceTimersByTimeAsync(5000)
  expect(onGap).toHaveBeenCalledWith(305_000)
})

it('keeps what a closed app had recorded for its own person, until it is sent', async () => {
  place(30)
  recorder().start('P1')
  await vi.advanceTimersByTimeAsync(5000)
  // The app comes back: nothing of the first recorder is left but what it wrote.
  const again = recorder()
  expect(await recorder('b').kept()).toEqual([])
  expect(await again.kept()).toMatchObject([{ subject: 'P1', points: [{ latitude: 30, longitude: 103 }] }])

  const messages = { dialog: async () => 'ok', loading: () => () => {}, toast: vi.fn() } as never
  await offerKept(again, messages, async () => false)
  expect(await again.kept()).toHaveLength(1)
  await offerKept(again, messages, async () => true)
  expect(await again.kept()).toEqual([])
})

it('takes a position that is not exact, and says by how much it may be off', async () => {
  const r = recorder()
  place(30).accuracy = 3120
  r.start()
  await vi.advanceTimersByTimeAsync(0)
  expect(r.state.off).toContain('3.1 公里')
  place(31).accuracy = 120
  await vi.advanceTimersByTimeAsync(5000)
  expect(r.state.off).toContain('120 米')
  place(32)
  await vi.advanceTimersByTimeAsync(5000)
  expect(r.state.off).toBeUndefined()
  expect(r.stop()!.points).toHaveLength(3)
})

it('throws a discarded track away', async () => {
  place(30)
  const r = recorder()
  r.start()
  await vi.advanceTimersByTimeAsync(0)
  r.discard()
  expect(await r.kept()).toEqual([])
  expect(r.state).toEqual({ recording: false, elapsed: '00:00:00', waiting: false })
})
