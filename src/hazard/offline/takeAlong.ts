/* A record that is open when the network goes is put on the phone as a download would have put it there. */
import { basicInfo, localRecords } from '@/common/script/db/localRecords'
import type { Row } from '@/platform/types'
import type { HazardKind } from '../kinds'
import { familyOf, type RecordSource } from '../records'
import { plan } from './dataSet'
import { renewSurvey } from './phoneCopy'
import { storeRow } from './storeRow'

/** What lies on the phone already stays as it is when it holds changes that nobody else has. */
export async function takeRangesAlong(ranges: Row[]): Promise<boolean> {
  const store = storeRow(async (_, loses) => !loses)
  const known = await Promise.all(
    ranges.map(async (range) => {
      // One that was drawn on this phone has kept its own GUID.
      const there = await localRecords.find('tbl_spatialinfo_history', 'SPATIALID', range.SPATIALID)
      return { ...range, GUID: there?.GUID ?? range.GUID }
    }),
  )
  for (const row of plan({ 灾害点范围: known })) {
    const end = await store(row)
    if ((typeof end === 'string' ? end : await end.answer) === 'failed') return false
  }
  return true
}

/** `record`: as the server sent it; `read` and `save`: where it came from and would go to. false: it cannot go along. */
export async function takeAlong(kind: HazardKind, record: Row, read: RecordSource, save: RecordSource) {
  // The upload changes the record that was read; here another one would have been made of it.
  if (familyOf(read.sjly) !== familyOf(save.sjly)) return false
  const whole: Row = { ...record, SJLY: save.sjly || record.SJLY, SJLYID: save.sjlyid || record.SJLYID }
  const store = storeRow(async () => false)
  for (const row of plan({ 基本信息: [basicInfo(whole, kind.name, true)], [kind.name]: [whole] })) {
    const end = await store(row)
    if ((typeof end === 'string' ? end : await end.answer) === 'failed') return false
  }
  await renewSurvey(kind, String(whole.UNIFIEDCODE ?? ''), whole)
  return true
}
