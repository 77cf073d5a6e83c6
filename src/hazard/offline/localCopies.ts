/*
 * Updates the phone's local copy of a record that was saved or read online, as a new download would. A local copy with
 * pending changes stays as it is.
 */
import { runInWriteQueue, localRecords, overwriteStatements } from '@/common/script/db/localRecords'
import type { DownloadedRecords } from '@/common/hazard/downloadApi'
import { patrolCompletesTask } from '@/core/review'
import type { CheckRecord, Patrol, RangeRecord, Survey } from '@/core/records'
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'
import type { HazardKind } from '../kinds'
import { recordFamilyOf, serverKeyOf } from '../records'
import { BASE_VERSION_TYPE, saveMetadataStatement } from './rowMetadata'
import { localRowsFromServerData } from './downloadedRows'
import { hasPendingChanges, markDownloadedStatement, uploadStatusStatements, type TableLinks } from './downloadMarks'
import { createDownloadedRowWriter } from './writeDownloadedRow'

const LISTED = 'tbl_hazardbasicinfo_history'

async function storeNewRows(set: DownloadedRecords): Promise<void> {
  for (const row of localRowsFromServerData(set)) await createDownloadedRowWriter(async () => false)(row)
}
async function updateRow(links: TableLinks, local: Row, record: Row): Promise<void> {
  const updated = { ...local, ...record, GUID: local.GUID }
  await database.batch([
    ...overwriteStatements(links.table, updated, local),
    saveMetadataStatement(BASE_VERSION_TYPE, updated.GUID, updated),
    markDownloadedStatement(links.table, updated.GUID),
    ...uploadStatusStatements(links, updated, '2'),
  ])
}

const surveyLinks = (kind: HazardKind): TableLinks => ({
  table: kind.localTable,
  groupColumn: 'UNIFIEDCODE',
  listTable: { table: LISTED, by: 'UNIFIEDCODE' },
})
const isSameServerRecord = (one: Survey, other: Survey) =>
  recordFamilyOf(one.SJLY) === recordFamilyOf(other.SJLY) && serverKeyOf(one) === serverKeyOf(other)
/**
 * Updates the survey of a point. `code`: the code of the point before the save. The phone has one survey for each
 * point. The server has one for each source, such as a project or a patrol, so records from another source are ignored.
 */
export const updateLocalSurvey = (kind: HazardKind, code: string, record: Survey): Promise<void> =>
  runInWriteQueue(async () => {
    const links = surveyLinks(kind)
    const local = code ? await localRecords.find(links.table, 'UNIFIEDCODE', code) : undefined
    if (!local || !isSameServerRecord(local, record) || (await hasPendingChanges(links.table, local))) return
    const { baseVersion } = localRowsFromServerData({ [kind.name]: [record] })[0]!
    await updateRow(links, local, baseVersion)
  })

const RANGES = { table: 'tbl_spatialinfo_history', groupColumn: 'SUBCODE' }
/** Updates the local ranges on one layer of a point. New ranges are added if the phone has the point. */
export const updateLocalRanges = (ranges: RangeRecord[]): Promise<void> =>
  runInWriteQueue(async () => {
    const { SUBCODE, SPATIALNAME } = ranges[0] ?? {}
    const sql = `select * from ${RANGES.table} where SUBCODE = ? and SPATIALNAME = ?`
    const layer = await database.run({ sql, values: [SUBCODE, SPATIALNAME] })
    if (!SUBCODE || !layer.ok) return
    let hasPending = false
    for (const local of layer.rows) {
      const newVersion = ranges.find(({ GUID }) => [local.GUID, local.SPATIALID].includes(GUID))
      if (await hasPendingChanges(RANGES.table, local)) hasPending = true
      else if (newVersion && local.BOUNDARY !== newVersion.BOUNDARY)
        await updateRow(RANGES, local, { BOUNDARY: newVersion.BOUNDARY })
    }
    // Add nothing if a local range is pending. The server may already have that range from an upload that got no
    // response, and the phone would store the range twice.
    if (hasPending || !(await localRecords.find(LISTED, 'UNIFIEDCODE', SUBCODE))) return
    const isOnPhone = ({ GUID }: Row) => layer.rows.some((row) => [row.GUID, row.SPATIALID].includes(GUID))
    await storeNewRows({ 灾害点范围: ranges.filter((range) => !isOnPhone(range)) })
  })

const CHECKS = { table: 'tbl_hc', groupColumn: 'GUID' }
export const updateLocalCheck = (result: CheckRecord): Promise<void> =>
  runInWriteQueue(async () => {
    const local = await localRecords.find(CHECKS.table, 'GUID', result.GUID)
    if (local && !(await hasPendingChanges(CHECKS.table, local))) await updateRow(CHECKS, local, result)
  })

const PATROLS = { table: 'tbl_xc_record', groupColumn: 'TASKGUID' }
const TASKS = { table: 'tbl_task_assignment', groupColumn: 'GUID' }
/** Returns the status that a task has in the phone's lists after this patrol. */
export const taskStatusAfterPatrol = (record: Patrol) => (patrolCompletesTask(record) ? '已巡查' : '待巡查')

/** Updates the patrol and the status of its task. If the phone has only the task, the patrol is added. */
export const updateLocalPatrol = (record: Patrol): Promise<void> =>
  runInWriteQueue(async () => {
    const { GUID, TASKGUID } = record
    const task = TASKGUID ? await localRecords.find(TASKS.table, 'GUID', TASKGUID) : undefined
    const local =
      (await localRecords.find(PATROLS.table, 'GUID', GUID)) ??
      (task ? await localRecords.find(PATROLS.table, 'TASKGUID', TASKGUID) : undefined)
    if (local) {
      // A patrol with another key was filled in on this phone. Its upload merges it with the record.
      if (local.GUID !== GUID || (await hasPendingChanges(PATROLS.table, local))) return
      await updateRow(PATROLS, local, record)
    } else {
      if (!task) return
      await storeNewRows({ 巡查记录表: [record] })
    }
    if (task) await updateRow(TASKS, task, { STATUS: taskStatusAfterPatrol(record) })
  })
