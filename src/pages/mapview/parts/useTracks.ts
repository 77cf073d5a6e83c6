import { computed, ref, shallowRef } from 'vue'
import { mapview, type TrackRecord } from '@/common/script/mapview'
import { pageOf } from '@/common/script/request'
import { session } from '@/common/script/session'
import { gapText, isAmong, offerKept, trackRecord, trackRecorder, type Track, type TrackPoint } from '@/core/track'
import type { Line, Marker } from '@/hazard/map/shapes'
import { device } from '@/platform/device'
import type { Page } from '@/platform/types'
import { trackEnd, trackLine, trackPoints, trackStart } from './markers'

/** Walks at monitoring points: recording one, and the newest of a point. `began` is told the first position. */
export function useTracks(page: Page, began: (at: TrackPoint) => void) {
  const { token = '', RealName = '' } = session.user()
  const person = session.userId()
  /** Without a track or a recording the map has lines of its own. */
  const lines = shallowRef<Line[]>()
  const marks = shallowRef<Marker[]>([])
  /** Code of the point that the track box is open for. */
  const box = ref('')
  const endAddress = ref('')
  /** Code of the point that is recorded for; it stays the same whatever is opened meanwhile. */
  const subject = ref('')

  let current: Track | undefined
  const recorder = trackRecorder({
    name: 'mapview',
    person,
    device,
    onPoint(at, track) {
      current = track
      if (track.points.length > 1) return
      lines.value = []
      marks.value = [trackStart(at)]
      began(at)
    },
    onGap: (ms) => page.toast(`有${gapText(ms)}没有收到定位，轨迹继续记录`),
  })
  /** The name of a place comes later than its position: the clock looks for it. */
  const startAddress = computed(() => (recorder.state.elapsed && current?.startAddress) ?? '')
  page.onUnload(() => {
    if (!recorder.state.recording) return
    recorder.leave()
    page.toast('轨迹已保留在本机，下次打开地图时可以上传')
  })

  const recordOf = (track: Track): TrackRecord => ({
    ...trackRecord(track, person, RealName),
    BUSINESSGUID: track.subject,
  })
  async function send(track: Track): Promise<boolean> {
    const saved = (await mapview.saveGj(token, recordOf(track)))?.Success === true
    if (saved) recorder.sent(track)
    return saved
  }
  async function sendAgain(track: Track): Promise<boolean> {
    const there = pageOf(await mapview.getGj(token, { BUSINESSGUID: track.subject }))
    if (!there?.rows) return false
    return isAmong(there.rows, recordOf(track)) || send(track)
  }
  const offer = () => offerKept(recorder, page, sendAgain)

  let asked = 0
  return {
    state: recorder.state,
    lines,
    marks,
    box,
    subject,
    startAddress,
    endAddress,
    offer,

    start(point: string) {
      if (recorder.state.recording) return page.toast('正在记录轨迹')
      subject.value = point
      current = undefined
      asked++
      recorder.start(point)
    },

    async stop() {
      const track = recorder.stop()
      if (!track) return
      endAddress.value = track.endAddress
      const last = track.points.at(-1)
      if (!last) return page.toast('轨迹记录失败！')
      marks.value = [...marks.value, trackEnd(last)]
      const saved = await send(track)
      page.toast(saved ? '轨迹记录成功！' : '轨迹记录失败！')
      if (!saved && page.ref.alive) void offer()
    },

    /** Draws the newest track of a point, or none. */
    async showNewest(point: string) {
      const mine = ++asked
      const reply = await mapview.getGj(token, { BUSINESSGUID: point })
      if (mine !== asked) return
      const points = trackPoints(pageOf(reply)?.rows?.[0]?.TRAJECTORY)
      lines.value = points.length ? [trackLine(points)] : []
      marks.value = points.length ? [trackStart(points[0]!), trackEnd(points.at(-1)!)] : []
    },
    /** Other records are on the map now. */
    clear() {
      asked++
      marks.value = []
      if (!recorder.state.recording) lines.value = undefined
    },
  }
}
