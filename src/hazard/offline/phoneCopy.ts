/*
 * What was saved or read with a network is what the phone knows without one: where it has a copy of the record, that
 * follows, as if it had been downloaded again. A copy with changes that were never sent stays as it is.
 */
import { inTurn, localRecords, planTaken } from '@/common/script/db/localRecords'
import type { DataSet } from '@/common/hazard/downloadApi'
import { endsTask } from '@/core/review'
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'
import type { HazardKind } from '../kinds'
import { familyOf, keyIn } from '../records'
import { CAME, keepBeside } from './beside'
import { plan } from './dataSet'
import { hasNews, markDownloaded, markRow, type Place } from './downloaded'
import { storeRow } from './storeRow'

const LISTED = 'tbl_hazardbasicinfo_history'

async function storeNew(set: DataSet): Promise<void> {
  for (const row of plan(set)) await storeRow(async () => false)(row)
}
async function renew(place: Place, there: Row, record: Row): Promise<void> {
  const now = { ...there, ...record, GUID: there.GUID }
  await database.batch([
    ...planTaken(place.table, now, there),
    keepBeside(CAME, now.GUID, now),
    markDownloaded(place.table, now.GUID),
    ...markRow(place, now, '2'),
  ])
}

const surveyPlace = (kind: HazardKind): Place => ({
  table: kind.localTable,
  of: 'UNIFIEDCODE',
  listed: { table: LISTED, by: 'UNIFIEDCODE' },
})
/** `code`: which the point had until now. The phone has one record of a point, and the server one for each source. */
export const renewSurvey = (kind: HazardKind, code: string, record: Row): Promise<void> =>
  inTurn(async () => {
    const place = surveyPlace(kind)
    const there = code && (await localRecords.find(place.table, 'UNIFIEDCODE', code))
    if (!there || familyOf(there.SJLY) !== familyOf(record.SJLY) || keyIn(there) !== keyIn(record)) return
    if (!(await hasNews(place.table, there))) await renew(place, there, plan({ [kind.name]: [record] })[0]!.came)
  })

const RANGES = { table: 'tbl_spatialinfo_history', of: 'SUBCODE' }
/** What the server has of one layer of a point; what of it is not on the phone goes there, when its point is. */
export const renewRanges = (ranges: Row[]): Promise<void> =>
  inTurn(async () => {
    const { SUBCODE, SPATIALNAME } = ranges[0] ?? {}
    const sql = `select * from ${RANGES.table} where SUBCODE = ? and SPATIALNAME = ?`
    const layer = await database.run({ sql, values: [SUBCODE, SPATIALNAME] })
    if (!SUBCODE || !layer.ok) return
    let waits = false
    for (const there of layer.rows) {
      const now = ranges.find(({ GUID }) => [there.GUID, there.SPATIALID].includes(GUID))
      if (await hasNews(RANGES.table, there)) waits = true
      else if (now && there.BOUNDARY !== now.BOUNDARY) await renew(RANGES, there, { BOUNDARY: now.BOUNDARY })
    }
    // What waits may be one of the others, whose answer was lost.
    if (waits || !(await localRecords.find(LISTED, 'UNIFIEDCODE', SUBCODE))) return
    const isHere = ({ GUID }: Row) => layer.rows.some((row) => [row.GUID, row.SPATIALID].includes(GUID))
    await storeNew({ 灾害点范围: ranges.filter((range) => !isHere(range)) })
  })

const CHECKS = { table: 'tbl_hc', of: 'GUID' }
export const renewCheck = (result: Row): Promise<void> =>
  inTurn(async () => {
    const there = await localRecords.find(CHECKS.table, 'GUID', result.GUID)
    if (there && !(await hasNews(CHECKS.table, there))) await renew(CHECKS, there, result)
  })

const PATROLS = { table: 'tbl_xc_record', of: 'TASKGUID' }
const TASKS = { table: 'tbl_task_assignment', of: 'GUID' }
/** How the phone lists the task of such a patrol. */
export const statusAfter = (record: Row) => (endsTask(record) ? '已巡查' : '待巡查')

/** With the state of its task; where only that is on the phone, the patrol goes there too. */
export const renewPatrol = (record: Row): Promise<void> =>
  inTurn(async () => {
    const { GUID, TASKGUID } = record
    const task = TASKGUID && (await localRecords.find(TASKS.table, 'GUID', TASKGUID))
    const there =
      (await localRecords.find(PATROLS.table, 'GUID', GUID)) ??
      (task && (await localRecords.find(PATROLS.table, 'TASKGUID', TASKGUID)))
    if (there ? there.GUID !== GUID || (await hasNews(PATROLS.table, there)) : !task) return
    if (there) await renew(PATROLS, there, record)
    else await storeNew({ 巡查记录表: [record] })
    if (task) await renew(TASKS, task, { STATUS: statusAfter(record) })
  })
