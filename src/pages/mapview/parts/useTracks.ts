import { computed, ref, shallowRef } from 'vue'
import { mapview, type TrackRecord } from '@/common/script/mapview'
import { readPage } from '@/common/script/request'
import { session } from '@/common/script/session'
import {
  gapDurationText,
  isTrackUploaded,
  offerTrackUpload,
  toTrackRecord,
  createTrackRecorder,
  TRACK_NOT_STORED_MESSAGE,
  type Track,
  type TrackPoint,
} from '@/core/track'
import type { Line, Marker } from '@/hazard/map/nativeMapTypes'
import { device } from '@/platform/device'
import type { Page } from '@/platform/types'
import { createTrackEndMarker, createTrackLine, parseTrackPoints, createTrackStartMarker } from './markers'

/**
 * Tracks at monitoring points: records a new track, and draws the newest track of a point. `onStart` gets the first
 * position.
 */
export function useTracks(page: Page, onStart: (at: TrackPoint) => void) {
  const { token = '', RealName = '' } = session.user()
  const userId = session.userId()
  /**
   * Lines of the track on the map. `undefined`: there is no track, and the map shows the boundary of the user's region.
   */
  const lines = shallowRef<Line[]>()
  const markers = shallowRef<Marker[]>([])
  const endAddress = ref('')
  /** Code of the point that the current recording belongs to, whichever point is open. */
  const recordedPointCode = ref('')

  let current: Track | undefined
  const recorder = createTrackRecorder({
    name: 'mapview',
    userId,
    device,
    onPoint(at, track) {
      current = track
      if (track.points.length > 1) return
      lines.value = []
      markers.value = [createTrackStartMarker(at)]
      onStart(at)
    },
    onGap: (ms) => page.toast(`有${gapDurationText(ms)}没有收到定位，轨迹继续记录`),
  })
  /**
   * Address of the first position. The recorder loads the address later than the position. So read the address again
   * whenever `elapsed` changes, which is every second.
   */
  const startAddress = computed(() => (recorder.state.elapsed && current?.startAddress) ?? '')
  page.onUnload(() => {
    if (!recorder.state.recording) return
    page.toast(recorder.leave() ? '轨迹已保留在本机，下次打开地图时可以上传' : TRACK_NOT_STORED_MESSAGE)
  })

  const recordOf = (track: Track): TrackRecord => ({
    ...toTrackRecord(track, userId, RealName),
    BUSINESSGUID: track.subject,
  })
  async function send(track: Track): Promise<boolean> {
    const saved = (await mapview.saveGj(token, recordOf(track)))?.Success === true
    if (saved) recorder.removeTrack(track)
    return saved
  }
  async function sendUnlessUploaded(track: Track): Promise<boolean> {
    const stored = readPage(await mapview.getGj(token, { BUSINESSGUID: track.subject }))
    if (!stored?.rows) return false
    return isTrackUploaded(stored.rows, recordOf(track)) || send(track)
  }
  const offerToUpload = () => offerTrackUpload(recorder, page, sendUnlessUploaded)

  let latestRequest = 0
  return {
    state: recorder.state,
    lines,
    markers,
    recordedPointCode,
    startAddress,
    endAddress,
    offerToUpload,

    start(pointCode: string) {
      if (recorder.state.recording) return page.toast('正在记录轨迹')
      recordedPointCode.value = pointCode
      current = undefined
      latestRequest++
      recorder.start(pointCode)
    },

    async stop() {
      const track = recorder.stop()
      if (!track) return
      endAddress.value = track.endAddress
      const last = track.points.at(-1)
      if (!last) return page.toast('轨迹记录失败！')
      markers.value = [...markers.value, createTrackEndMarker(last)]
      const saved = await send(track)
      page.toast(saved ? '轨迹记录成功！' : '轨迹记录失败！')
      if (!saved && page.ref.alive) void offerToUpload()
    },

    /** Draws the newest track of a point, if it has one. */
    async showNewest(pointCode: string) {
      const request = ++latestRequest
      const reply = await mapview.getGj(token, { BUSINESSGUID: pointCode })
      if (request !== latestRequest) return
      const points = parseTrackPoints(readPage(reply)?.rows?.[0]?.TRAJECTORY)
      lines.value = points.length ? [createTrackLine(points)] : []
      markers.value = points.length ? [createTrackStartMarker(points[0]!), createTrackEndMarker(points.at(-1)!)] : []
    },
    /** Removes the track from the map when other records are shown. The line of a running recording stays. */
    clear() {
      latestRequest++
      markers.value = []
      if (!recorder.state.recording) lines.value = undefined
    },
  }
}
