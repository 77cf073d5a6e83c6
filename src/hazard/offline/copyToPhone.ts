/*
 * Copies an open survey, or the ranges on an open map, to the phone when the network is lost. The user can then
 * continue offline. The copy has the same format as a downloaded record.
 */
import { toHazardListRow, localRecords } from '@/common/script/db/localRecords'
import type { RangeRecord, Survey } from '@/core/records'
import type { HazardKind } from '../kinds'
import { recordFamilyOf, type RecordSource } from '../records'
import { localRowsFromServerData } from './downloadedRows'
import { updateLocalSurvey } from './localCopies'
import { findNewPoint } from './samePoint'
import { createDownloadedRowWriter } from './writeDownloadedRow'

/**
 * Copies ranges to the phone. Local ranges with changes that were not uploaded stay as they are. Returns `false` if the
 * phone can't store the ranges.
 */
export async function copyRangesToPhone(ranges: RangeRecord[]): Promise<boolean> {
  const store = createDownloadedRowWriter(async (_, losesChanges) => !losesChanges)
  const withLocalKeys = await Promise.all(
    ranges.map(async (range) => {
      // A range that was drawn on this phone has another GUID here than on the server. Keep the local GUID, so that the
      // phone does not store the range twice.
      const local = await localRecords.find('tbl_spatialinfo_history', 'SPATIALID', range.SPATIALID)
      return { ...range, GUID: local?.GUID ?? range.GUID }
    }),
  )
  for (const row of localRowsFromServerData({ 灾害点范围: withLocalKeys })) {
    const outcome = await store(row)
    if (['failed', 'codeTaken'].includes(typeof outcome === 'string' ? outcome : await outcome.answer)) return false
  }
  return true
}

/**
 * Copies a survey to the phone. `record`: the record as the server sent it. `source`: the source from which the form
 * has read the record. `target`: the source to which the form would save it. Returns `false` if the form can't continue
 * offline.
 */
export async function copySurveyToPhone(kind: HazardKind, record: Survey, source: RecordSource, target: RecordSource) {
  const code = String(record.UNIFIEDCODE ?? '')
  // The phone has one survey for each code. So the form would continue with the survey of the new point.
  if (await findNewPoint(code)) return false
  // An upload always changes the record that was read. So a form that would save it to another family of survey tables,
  // as in a patrol, can't continue. Copy the record all the same: the user can then open the patrol again offline.
  const canContinue = recordFamilyOf(source.sjly) === recordFamilyOf(target.sjly)
  const { sjly, sjlyid } = canContinue ? target : source
  const survey: Survey = { ...record, SJLY: sjly || record.SJLY, SJLYID: sjlyid || record.SJLYID }
  const store = createDownloadedRowWriter(async () => false)
  // The survey of a declaration is not approved yet, so don't list it as the survey of its point.
  const listed = recordFamilyOf(survey.SJLY) === 'history' ? [] : [toHazardListRow(survey, kind.name, true)]
  for (const row of localRowsFromServerData({ 基本信息: listed, [kind.name]: [survey] })) {
    const outcome = await store(row)
    if ((typeof outcome === 'string' ? outcome : await outcome.answer) === 'failed') return false
  }
  await updateLocalSurvey(kind, code, survey)
  return canContinue
}
