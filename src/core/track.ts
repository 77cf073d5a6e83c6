/* Records the user's path on foot. The recorder is independent of maps. Code that starts a recording must also end
   it, with `stop`, `leave` or `discard`. */
import { reactive } from 'vue'
import { kept } from '@/platform/kept'
import type { Device, PositionFix, Messages, Row } from '@/platform/types'
import { inaccuracyWarning } from './accuracy'
import { isSameTime, timeText } from './dates'
import { NewGuid } from './ids'

export interface TrackPoint {
  latitude: number
  longitude: number
}
/** A track as the phone stores it. So the names of the fields can't change. */
export interface Track {
  id: string
  /**
   * What the track belongs to, such as the code of a monitoring point. This stays the same even if the user opens
   * another point later.
   */
  subject: string
  /** Milliseconds since 1970, like `endTime`. */
  startTime: number
  endTime: number
  startAddress: string
  endAddress: string
  points: TrackPoint[]
}

export interface TrackState {
  recording: boolean
  /** Duration of the recording, as "01:02:03". */
  elapsed: string
  /** Whether the recorder waits for a position, because it has none yet or because the last request failed. */
  waiting: boolean
  /** Warning for the user if the last position was inaccurate. */
  accuracyWarning?: string
}

export interface TrackOptions {
  /** Part of the storage key, which keeps the tracks of different pages apart. */
  name: string
  /** Id of the user. A stored track is only offered to the user who recorded it. */
  userId: string
  device: Pick<Device, 'locate' | 'addressOf' | 'awake'>
  /** Called with each recorded position, in WGS-84. */
  onPoint?: (point: TrackPoint, track: Track) => void
  /** Called after a time without positions, for example while the phone was locked. */
  onGap?: (ms: number) => void
}

export const CLOCK_INTERVAL_MS = 1000
export const POSITION_INTERVAL_MS = 5000
/** Gaps shorter than this are not reported, because indoors it can take half a minute to get a position. */
const REPORTED_GAP_MS = 60_000
const POSITION_TIMEOUT_MS = 30_000

const twoDigits = (n: number) => String(n).padStart(2, '0')
/** Formats a duration as "01:02:03". */
export function elapsedTimeText(ms: number): string {
  const s = Math.max(0, Math.floor(ms / 1000))
  return [Math.floor(s / 3600), Math.floor(s / 60) % 60, s % 60].map(twoDigits).join(':')
}

/** Formats a duration as "3分20秒". */
export function gapDurationText(ms: number): string {
  const s = Math.round(ms / 1000)
  const parts = [
    [Math.floor(s / 3600), '小时'],
    [Math.floor(s / 60) % 60, '分'],
    [s % 60, '秒'],
  ] as const
  return parts.map(([n, unit]) => (n ? n + unit : '')).join('')
}

const ADDRESS_PARTS = ['city', 'district', 'street', 'streetNum']
/** City, district, street and house number, as far as known. */
export function streetText(address: PositionFix['address']): string {
  const parts = new Map(address)
  return ADDRESS_PARTS.map((part) => parts.get(part) ?? '').join('')
}

/** A recording that is running. */
interface Recording {
  track: Track
  /** When the last position arrived; until then, when the recording began. In milliseconds since 1970. */
  lastFixAt: number
  /** When the running request for a position was sent. 0: no request is running. */
  requestedAt: number
}

export function createTrackRecorder({ name, userId, device, onPoint, onGap }: TrackOptions) {
  const prefix = `track:${name}:${userId}:`
  const state = reactive<TrackState>({ recording: false, elapsed: elapsedTimeText(0), waiting: false })
  let recording: Recording | undefined
  /** Stops the timers, and lets the screen turn off again. */
  let stopTracking: (() => void) | undefined
  /** Whether the phone looks up an address. This can take longer than the recording. */
  let isFindingAddress = false

  /** Whether the phone had room for the latest positions. */
  let isStored = true
  /**
   * Stores the track after every point, because the phone may close the app at any time. If the phone's storage is
   * full, the recording continues in memory. An hour on foot takes about 40 kB.
   */
  const store = async (t: Track) => void (isStored = await kept.setShort(prefix + t.id, t))
  const removeStored = (t: Track) => void kept.remove(prefix + t.id)

  function addPosition(current: Recording, { latitude, longitude }: PositionFix) {
    const { track } = current
    const now = Date.now()
    const gap = now - current.lastFixAt
    current.lastFixAt = now
    if (gap > REPORTED_GAP_MS) onGap?.(gap)
    const last = track.points.at(-1)
    const point = { latitude, longitude }
    const hasMoved = last?.latitude !== latitude || last.longitude !== longitude
    if (hasMoved || !track.startAddress) void findAddress(track, point)
    if (!hasMoved) return
    track.points.push(point)
    track.endTime = now
    void store(track)
    onPoint?.(point, track)
  }

  /**
   * Looks up the address of a position in the background, because the next positions must not wait for the address.
   * Without a network, no address is found.
   */
  async function findAddress(track: Track, position: TrackPoint) {
    if (isFindingAddress) return
    isFindingAddress = true
    const address = streetText(await device.addressOf(position).catch(() => undefined))
    isFindingAddress = false
    if (!address || track !== recording?.track) return
    track.startAddress ||= address
    track.endAddress = address
    void store(track)
  }

  async function requestPosition() {
    const current = recording
    // Request only one position at a time. After the timeout, request again: a request from before the phone was locked
    // may never end.
    if (!current || Date.now() - current.requestedAt < POSITION_TIMEOUT_MS) return
    const ownRequest = Date.now()
    current.requestedAt = ownRequest
    const fix = await device.locate({ datum: 'wgs84' }).catch(() => undefined)
    if (current.requestedAt === ownRequest) current.requestedAt = 0
    // A request that was slower than the next one may return an older position.
    if (current !== recording || ownRequest < current.lastFixAt) return
    state.waiting = !fix
    if (!fix) return
    state.accuracyWarning = inaccuracyWarning(fix.accuracy) || undefined
    addPosition(current, fix)
  }

  function endRecording(): Track | undefined {
    const ended = recording?.track
    recording = undefined
    stopTracking?.()
    state.recording = false
    return ended
  }

  return {
    state,

    start(subject = '') {
      if (recording) return
      const now = Date.now()
      const track = {
        id: NewGuid(),
        subject,
        startTime: now,
        endTime: now,
        startAddress: '',
        endAddress: '',
        points: [],
      }
      recording = { track, lastFixAt: now, requestedAt: 0 }
      isStored = true
      Object.assign(state, { recording: true, elapsed: elapsedTimeText(0), waiting: true })
      const letScreenTurnOff = device.awake()
      const timers = [
        // Compute the duration from the start time, because timers stop while the phone is locked.
        setInterval(() => (state.elapsed = elapsedTimeText(Date.now() - now)), CLOCK_INTERVAL_MS),
        setInterval(requestPosition, POSITION_INTERVAL_MS),
      ]
      stopTracking = () => {
        timers.forEach(clearInterval)
        letScreenTurnOff()
      }
      void requestPosition()
    },

    /**
     * Ends the recording and returns the track. A track with at least one position stays on the phone until
     * `removeTrack` is called after the upload.
     */
    stop(): Track | undefined {
      const ended = endRecording()
      if (!ended) return undefined
      ended.endTime = Date.now()
      if (ended.points.length) void store(ended)
      return ended
    },

    /** Whether the phone has stored all positions of the latest track. */
    isStored: () => isStored,

    /** Ends the recording when the page closes, and keeps the track on the phone. `false`: the phone is full. */
    leave(): boolean {
      endRecording()
      return isStored
    },

    /** Ends the recording and deletes the track. */
    discard() {
      const ended = endRecording()
      if (ended) removeStored(ended)
      Object.assign(state, { elapsed: elapsedTimeText(0), waiting: false })
    },

    removeTrack: removeStored,
    /** Recorded tracks that have ended and are not uploaded yet. */
    async readPendingTracks(): Promise<Track[]> {
      const found = await Promise.all((await kept.keys(prefix)).map((key) => kept.get<Track>(key)))
      return found
        .flatMap((t) => (t && t.id !== recording?.track.id ? [t] : []))
        .sort((a, b) => a.startTime - b.startTime)
    },
  }
}
export type TrackRecorder = ReturnType<typeof createTrackRecorder>
export const TRACK_NOT_STORED_MESSAGE = '手机存储空间不足，轨迹没有完整保留'

/**
 * Asks the user whether to upload the tracks that are still on the phone. `send` uploads one track and returns whether
 * the server now has it.
 */
export async function offerTrackUpload(
  recorder: Pick<TrackRecorder, 'readPendingTracks' | 'removeTrack'>,
  messages: Messages,
  send: (track: Track) => Promise<boolean>,
): Promise<void> {
  const pendingTracks = await recorder.readPendingTracks()
  if (!pendingTracks.length) return
  const text = `有 ${pendingTracks.length} 条轨迹还没有上传，现在上传吗？`
  if ((await messages.dialog({ title: '提示', text, ok: '上传', cancel: '以后再说' })) !== 'ok') return
  const release = messages.loading('上传中...')
  let failed = 0
  try {
    for (const track of pendingTracks) {
      if (await send(track)) recorder.removeTrack(track)
      else failed++
    }
  } finally {
    release()
  }
  messages.toast(failed ? `${failed} 条轨迹没有上传，已保留在本机` : '轨迹上传成功！')
}

/** Converts a track to the record that is sent to the server. */
export const toTrackRecord = (track: Track, USERID: string, USERNAME: string) => ({
  GUID: '',
  STARTLOCATION: track.startAddress,
  ENDLOCATION: track.endAddress,
  STARTTIME: timeText(track.startTime),
  ENDTIME: timeText(track.endTime),
  TRAJECTORY: JSON.stringify(track.points),
  USERID,
  USERNAME,
})
/**
 * Whether the server already has this track. If an earlier upload got no response, the app doesn't know whether the
 * server has saved the track, and must not send it twice.
 */
export const isTrackUploaded = (rows: Row[], { STARTTIME, USERID }: ReturnType<typeof toTrackRecord>): boolean =>
  rows.some((row) => isSameTime(row.STARTTIME, STARTTIME) && String(row.USERID) === USERID)
