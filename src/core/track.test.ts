import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { kept } from '@/platform/kept'
import { fillPhone } from '@/platform/kept.full'
import type { PositionFix } from '@/platform/types'
import { streetText, elapsedTimeText, gapDurationText, offerTrackUpload, createTrackRecorder } from './track'

const localStorageItems = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => localStorageItems.get(key) ?? null,
  setItem: (key: string, text: string) => localStorageItems.set(key, text),
  removeItem: (key: string) => localStorageItems.delete(key),
})

let position: PositionFix | undefined
const release = vi.fn()
const onGap = vi.fn()
const device = {
  awake: () => release,
  locate: async () => position,
  addressOf: async (): Promise<PositionFix['address']> => [
    ['city', '成都市'],
    ['street', '一环路'],
  ],
}
const recorder = (userId = 'a') => createTrackRecorder({ name: 'test', userId, device, onGap })
const moveTo = (latitude: number) => (position = { latitude, longitude: 103, accuracy: 5 })

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  await kept.clear('')
  vi.clearAllMocks()
})
afterEach(() => vi.useRealTimers())

it('durations are formatted with hours, minutes and seconds, and addresses without their province', () => {
  expect([59_999, 60_000, 3_599_000, 3_600_000].map(elapsedTimeText)).toEqual([
    '00:00:59',
    '00:01:00',
    '00:59:59',
    '01:00:00',
  ])
  expect([gapDurationText(65_000), gapDurationText(3_600_000)]).toEqual(['1分5秒', '1小时'])
  expect(
    streetText([
      ['streetNum', '8号'],
      ['province', '四川省'],
      ['city', '成都市'],
    ]),
  ).toBe('成都市8号')
  expect(streetText(undefined)).toBe('')
})

it('a running track gets each new position, and keeps its monitoring point even if the user starts a track for another point', async () => {
  const r = recorder()
  position = undefined
  r.start('P1')
  await vi.advanceTimersByTimeAsync(0)
  expect(r.state).toMatchObject({ recording: true, waiting: true })
  moveTo(30)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(r.state.waiting).toBe(false)
  r.start('P2')
  moveTo(31)
  await vi.advanceTimersByTimeAsync(5000)
  position = undefined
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

it('if the recorder gets no position for some minutes, it reports the length of this gap', async () => {
  moveTo(30)
  const r = recorder()
  r.start()
  await vi.advanceTimersByTimeAsync(0)
  vi.setSystemTime(Date.now() + 300_000)
  await vi.advanceTimersByTimeAsync(5000)
  expect(onGap).toHaveBeenCalledWith(305_000)
})

it('if the app is closed while it records a track, the track stays on the phone until it is uploaded', async () => {
  moveTo(30)
  recorder().start('P1')
  await vi.advanceTimersByTimeAsync(5000)
  // After a restart of the app, the phone has only what the first recorder has stored.
  const restarted = recorder()
  expect(await recorder('b').readPendingTracks()).toEqual([])
  expect(await restarted.readPendingTracks()).toMatchObject([
    { subject: 'P1', points: [{ latitude: 30, longitude: 103 }] },
  ])

  const messages = { dialog: async () => 'ok', loading: () => () => {}, toast: vi.fn() } as never
  await offerTrackUpload(restarted, messages, async () => false)
  expect(await restarted.readPendingTracks()).toHaveLength(1)
  await offerTrackUpload(restarted, messages, async () => true)
  expect(await restarted.readPendingTracks()).toEqual([])
})

it('on a full phone, a track stays in the fallback, and the recorder knows when the fallback is full, too', async () => {
  moveTo(30)
  const r = recorder()
  for (const isFallbackFull of [false, true]) {
    const makeRoom = fillPhone(isFallbackFull)
    r.start()
    await vi.advanceTimersByTimeAsync(5000)
    expect(await recorder().readPendingTracks()).toHaveLength(isFallbackFull ? 0 : 1)
    expect(r.leave()).toBe(!isFallbackFull)
    makeRoom()
  }
})

it('an inaccurate position is recorded, and the user gets a warning', async () => {
  const r = recorder()
  moveTo(30).accuracy = 3120
  r.start()
  await vi.advanceTimersByTimeAsync(0)
  expect(r.state.accuracyWarning).toContain('3.1 公里')
  moveTo(31).accuracy = 120
  await vi.advanceTimersByTimeAsync(5000)
  expect(r.state.accuracyWarning).toContain('120 米')
  moveTo(32)
  await vi.advanceTimersByTimeAsync(5000)
  expect(r.state.accuracyWarning).toBeUndefined()
  expect(r.stop()!.points).toHaveLength(3)
})

it('a discarded track is removed from the phone', async () => {
  moveTo(30)
  const r = recorder()
  r.start()
  await vi.advanceTimersByTimeAsync(0)
  r.discard()
  expect(await r.readPendingTracks()).toEqual([])
  expect(r.state).toEqual({ recording: false, elapsed: '00:00:00', waiting: false })
})
