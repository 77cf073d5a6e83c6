/* The three types of clock-in (theory class, practical course, examiner): their data, limits and requests. */
import type { ArrangeExaminer, ClockInQuery, ClockInRecord } from '@/common/training/assumedTraining'
import { readServerTime } from '@/core/dates'
import { metresBetween } from '@/common/script/distance'
import { mainHome } from '@/common/script/mainHome'
import { addressOrCoordinates } from '@/common/script/addresses'
import { session } from '@/common/script/session'
import type { ApiResult } from '@/common/types'
import { NoRecordResult, recordFromTrainingReply } from '@/components/useRecord'
import type { PositionFix } from '@/platform/types'

const MAX_METRES = 4000

type Site = Pick<ClockInRecord, 'name' | 'address' | 'longitude' | 'latitude' | 'startTime' | 'endTime'>
type Reply = Promise<ApiResult | undefined>

/** What the clock-in page shows, and the request of the next clock-in. */
export interface ClockIn {
  site: Site
  /** All clock-ins of the record, in order. The `time` of a clock-in is empty until the user makes it. */
  steps: { name: string; time: string }[]
  send(at: PositionFix): Reply
}

/** Reason to refuse a clock-in before the phone is located. `undefined`: none. */
export function refusalBeforeLocating({ site, steps }: ClockIn, now = new Date()): string | undefined {
  if (steps.every((step) => step.time)) return '您已签到，请勿重复签到'
  const start = readServerTime(site.startTime)
  return start && now < start ? '未到签到时间，请稍后再签到' : undefined
}

/** Reason to refuse a clock-in at this position: it is unknown or too far from the site. `undefined`: none. */
export function refusalByDistance(site: Site, at: PositionFix | undefined): string | undefined {
  if (!at) return '未能获取您的位置，请打开定位后重试'
  const metres = metresBetween(site, at)
  if (metres === undefined) return '签到地点缺少坐标，无法签到'
  return metres > MAX_METRES ? '请在4km范围内打卡!' : undefined
}

const clockInOfClass = (
  r: ClockInRecord,
  send: (rec: { clockInAddress: string; operReserveId: string }) => Reply,
): ClockIn => ({
  site: r,
  steps: [{ name: '签到', time: r.clockInTime }],
  send: (at) => send({ clockInAddress: addressOrCoordinates(at), operReserveId: r.operReserveId }),
})

const clockInOfExaminer = (r: ArrangeExaminer): ClockIn => ({
  site: r,
  steps: [
    { name: '签到', time: r.startClockInTime },
    { name: '签退', time: r.endClockInTime },
  ],
  send: ({ longitude, latitude }) =>
    mainHome.arrangeexaminerDK(session.trainingCredentials(), {
      ...r,
      ...(r.startClockInTime
        ? { endLongitude: longitude, endLatitude: latitude }
        : { startLongitude: longitude, startLatitude: latitude }),
    }),
})

const toClockIn = <T extends object>(found: T | NoRecordResult | undefined, make: (record: T) => ClockIn) =>
  found instanceof NoRecordResult ? found : found && make(found)

/** Reads the clock-ins of a class or of an examiner. `undefined`: no response. */
export async function readClockIn({ kind, id }: ClockInQuery): Promise<ClockIn | NoRecordResult | undefined> {
  const credentials = session.trainingCredentials()
  if (kind === 'examiner')
    return toClockIn(recordFromTrainingReply(await mainHome.arrangeexaminerDetail(credentials, id)), clockInOfExaminer)
  const [read, send] =
    kind === 'theory'
      ? [mainHome.TheoryTrainClockInData, mainHome.clockInTheoryTrain]
      : [mainHome.operTrainClockInData, mainHome.clockInOperTrain]
  return toClockIn(recordFromTrainingReply(await read(credentials, id)), (found) =>
    clockInOfClass(found, (rec) => send(session.trainingCredentials(), rec)),
  )
}
