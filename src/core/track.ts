/* Records where a person goes on foot. Recorders belong to no drawing: whoever made one stops it or leaves it. */
import { reactive } from 'vue'
import { kept } from '@/platform/kept'
import type { Device, Fix, Messages, Row } from '@/platform/types'
import { offText } from './accuracy'
import { isSameTime, timeText } from './dates'
import { NewGuid } from './ids'

export interface TrackPoint {
  latitude: number
  longitude: number
}
export interface Track {
  id: string
  /** What it was started for, as the code of a hazard point; it keeps it whatever is opened meanwhile. */
  subject: string
  /** Milliseconds. */
  startTime: number
  endTime: number
  startAddress: string
  endAddress: string
  points: TrackPoint[]
}

export interface TrackState {
  recording: boolean
  /** "01:02:03" */
  elapsed: string
  /** No position has come yet, or the last one that was asked for did not. */
  waiting: boolean
  /** What there is to say of the last position when it is not exact. */
  off?: string
}

export interface TrackOptions {
  /** Tells this recorder's tracks from those of other pages. */
  name: string
  /** Whose they are: nobody else is offered them. */
  person: string
  device: Pick<Device, 'locate' | 'addressOf' | 'awake'>
  /** Each position that was kept, in WGS-84. */
  onPoint?: (point: TrackPoint, track: Track) => void
  /** No position came for so many milliseconds, as while the phone was locked. */
  onGap?: (ms: number) => void
}

export const CLOCK_MS = 1000
export const FIX_MS = 5000
/** Under a roof a position takes half a minute. */
const GAP_MS = 60_000
const GIVEN_UP_MS = 30_000

const two = (n: number) => String(n).padStart(2, '0')
/** Whole seconds as hours, minutes and seconds. */
export function hoursText(ms: number): string {
  const s = Math.max(0, Math.floor(ms / 1000))
  return [Math.floor(s / 3600), Math.floor(s / 60) % 60, s % 60].map(two).join(':')
}

/** "3分20秒" */
export function gapText(ms: number): string {
  const s = Math.round(ms / 1000)
  const parts = [
    [Math.floor(s / 3600), '小时'],
    [Math.floor(s / 60) % 60, '分'],
    [s % 60, '秒'],
  ] as const
  return parts.map(([n, unit]) => (n ? n + unit : '')).join('')
}

const PARTS = ['city', 'district', 'street', 'streetNum']
/** City, district, street and number, as far as they are known. */
export function streetText(address: Fix['address']): string {
  const parts = new Map(address)
  return PARTS.map((part) => parts.get(part) ?? '').join('')
}

export function trackRecorder({ name, person, device, onPoint, onGap }: TrackOptions) {
  const prefix = `track:${name}:${person}:`
  const state = reactive<TrackState>({ recording: false, elapsed: hoursText(0), waiting: false })
  let track: Track | undefined
  let timers: ReturnType<typeof setInterval>[] = []
  let release: (() => void) | undefined
  let lastFix = 0
  let askedAt = 0
  let naming = false

  /** At every point, since the phone may close the app at any time. Without room there the track goes on in memory. */
  const keep = (t: Track) => void kept.set(prefix + t.id, t)
  const forget = (t: Track) => void kept.remove(prefix + t.id)

  function take(t: Track, { latitude, longitude }: Fix) {
    const now = Date.now()
    const gap = now - lastFix
    lastFix = now
    if (gap > GAP_MS) onGap?.(gap)
    const last = t.points.at(-1)
    const point = { latitude, longitude }
    const isNew = last?.latitude !== latitude || last.longitude !== longitude
    if (isNew || !t.startAddress) void findName(t, point)
    if (!isNew) return
    t.points.push(point)
    t.endTime = now
    keep(t)
    onPoint?.(point, t)
  }

  /** Apart from the positions: without a network these must not wait for a name. */
  async function findName(t: Track, at: TrackPoint) {
    if (naming) return
    naming = true
    const found = streetText(await device.addressOf(at).catch(() => undefined))
    naming = false
    if (!found || t !== track) return
    t.startAddress ||= found
    t.endAddress = found
    keep(t)
  }

  async function ask() {
    const t = track
    // One at a time; one that was asked for before the phone was locked may never come.
    if (!t || Date.now() - askedAt < GIVEN_UP_MS) return
    const mine = (askedAt = Date.now())
    const fix = await device.locate({ datum: 'wgs84' }).catch(() => undefined)
    if (mine === askedAt) askedAt = 0
    if (t !== track) return
    state.waiting = !fix
    if (!fix) return
    state.off = offText(fix.accuracy) || undefined
    take(t, fix)
  }

  function halt(): Track | undefined {
    const ended = track
    track = undefined
    askedAt = 0
    timers.forEach(clearInterval)
    release?.()
    state.recording = false
    return ended
  }

  return {
    state,

    start(subject = '') {
      if (track) return
      const now = Date.now()
      track = { id: NewGuid(), subject, startTime: now, endTime: now, startAddress: '', endAddress: '', points: [] }
      lastFix = now
      Object.assign(state, { recording: true, elapsed: hoursText(0), waiting: true })
      release = device.awake()
      const began = now
      timers = [
        // From the start time: timers sleep while the phone is locked.
        setInterval(() => (state.elapsed = hoursText(Date.now() - began)), CLOCK_MS),
        setInterval(ask, FIX_MS),
      ]
      void ask()
    },

    /** The recorded track. It stays on the phone until `sent` is told. */
    stop(): Track | undefined {
      const ended = halt()
      if (!ended) return undefined
      ended.endTime = Date.now()
      if (ended.points.length) keep(ended)
      return ended
    },

    /** The page closes: what was recorded waits on the phone. */
    leave: () => void halt(),

    /** Thrown away by hand. */
    discard() {
      const ended = halt()
      if (ended) forget(ended)
      Object.assign(state, { elapsed: hoursText(0), waiting: false })
    },

    sent: forget,
    /** Ended tracks that have not reached the server. */
    async kept(): Promise<Track[]> {
      const found = await Promise.all((await kept.keys(prefix)).map((key) => kept.get<Track>(key)))
      return found.flatMap((t) => (t && t.id !== track?.id ? [t] : [])).sort((a, b) => a.startTime - b.startTime)
    },
  }
}
export type TrackRecorder = ReturnType<typeof trackRecorder>

/** Offers the tracks that wait on the phone; `send` tells whether the server has one. */
export async function offerKept(
  recorder: Pick<TrackRecorder, 'kept' | 'sent'>,
  messages: Messages,
  send: (track: Track) => Promise<boolean>,
): Promise<void> {
  const waiting = await recorder.kept()
  if (!waiting.length) return
  const text = `有 ${waiting.length} 条轨迹还没有上传，现在上传吗？`
  if ((await messages.dialog({ title: '提示', text, ok: '上传', cancel: '以后再说' })) !== 'ok') return
  const release = messages.loading('上传中...')
  let failed = 0
  try {
    for (const track of waiting) {
      if (await send(track)) recorder.sent(track)
      else failed++
    }
  } finally {
    release()
  }
  messages.toast(failed ? `${failed} 条轨迹没有上传，已保留在本机` : '轨迹上传成功！')
}

/** As the server keeps it. */
export const trackRecord = (track: Track, USERID: string, USERNAME: string) => ({
  GUID: '',
  STARTLOCATION: track.startAddress,
  ENDLOCATION: track.endAddress,
  STARTTIME: timeText(track.startTime),
  ENDTIME: timeText(track.endTime),
  TRAJECTORY: JSON.stringify(track.points),
  USERID,
  USERNAME,
})
/** The first answer may have been lost on its way: a track that arrived is not stored twice. */
export const isAmong = (rows: Row[], { STARTTIME, USERID }: ReturnType<typeof trackRecord>): boolean =>
  rows.some((row) => isSameTime(row.STARTTIME, STARTTIME) && String(row.USERID) === USERID)
