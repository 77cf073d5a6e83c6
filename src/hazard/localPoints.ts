/* What lies on the phone of hazard points, tasks and checks, and how it goes. */
import { isOpenToChanges } from '@/common/hazard/approval'
import { textOf } from '@/common/script/db/db'
import { AUTHOR } from '@/common/script/db/localRecords'
import { session } from '@/common/script/session'
import { dropLocalMedia } from '@/components/m-video/localMedia'
import { database } from '@/platform/db'
import type { Page, Row, Statement } from '@/platform/types'
import { forgetOffer, leftUnder } from '@/record/form/draft'
import { kindOf } from './kinds'
import { notInStep } from './offline/beside'
import { watchChanges } from './offline/downloaded'

const drop = (from: string, column: string, value: unknown): Statement => ({
  sql: `delete from ${from} where ${column} = ?`,
  values: [textOf(value)],
})

/** Drops rows with all that is noted beside the records of these keys, and their files. */
async function dropWith(records: string[], rows: Statement[]): Promise<boolean> {
  const done = await database.batch([...rows, ...records.map((guid) => drop('local_extra', 'guid', guid))])
  if (done.ok) for (const guid of records) await dropLocalMedia(guid)
  return done.ok
}

/** Keys of the records that a condition finds; nothing: the table cannot be read. */
async function keysOf(table: string, column: string, value: unknown): Promise<string[] | undefined> {
  const found = await database.run({ sql: `select GUID from ${table} where ${column} = ?`, values: [textOf(value)] })
  return found.ok ? found.rows.map((row) => row.GUID) : undefined
}

/** Whether somebody edits a listed point of the phone, though the upload refuses what is under approval. */
export async function goesOnEditing(page: Pick<Page, 'dialog'>, point: Row): Promise<boolean> {
  const text = '此灾害点存在审核数据，修改后可能无法上传。是否继续编辑？'
  return isOpenToChanges(point) || (await page.dialog({ title: '提示', text })) === 'ok'
}

/** The survey of a point that the server has never got, or that somebody else has changed since. */
export async function unsentPoint({ GUID, UNIFIEDCODE, DISASTERTYPE }: Row): Promise<{ author?: string } | undefined> {
  const table = kindOf(DISASTERTYPE)?.localTable
  if (!table) return undefined
  await database.batch(watchChanges(table))
  const found = await database.run({
    sql: `select exists (select 1 from local_downloads d where d.tbl = ? and d.guid = t.GUID) as known,
        (select json from local_extra where tbl = ? and guid = t.GUID) as author
      from ${table} t where t.${UNIFIEDCODE ? 'UNIFIEDCODE' : 'GUID'} = ? and ${notInStep}`,
    values: [table, AUTHOR, textOf(UNIFIEDCODE || GUID)],
  })
  const [survey] = found.ok ? found.rows : []
  const { id, name } = JSON.parse(survey?.author ?? '{}')
  const isOthers = id && id !== session.userId()
  return survey && (isOthers || !survey.known) ? { author: isOthers ? name : undefined } : undefined
}

/** The point with its survey record, its ranges and its files, or nothing of it. */
export async function deletePoint({ GUID, UNIFIEDCODE, DISASTERTYPE }: Row): Promise<boolean> {
  // A point without a code shares nothing but its key.
  const [column, value] = UNIFIEDCODE ? ['UNIFIEDCODE', UNIFIEDCODE] : ['GUID', GUID]
  const table = kindOf(DISASTERTYPE)?.localTable
  const records = table ? await keysOf(table, column, value) : []
  if (!records) return false
  return dropWith(records, [
    drop('tbl_hazardbasicinfo_history', column, value),
    ...(UNIFIEDCODE ? [drop('tbl_spatialinfo_history', 'SUBCODE', UNIFIEDCODE)] : []),
    ...(table ? [drop(table, column, value)] : []),
  ])
}

/** The server has it no more, so the phone's copy goes too, unless something of it was never sent. */
export async function forgetPoint(point: Row): Promise<void> {
  const { findWaiting } = await import('./offline/waiting')
  if (!(await findWaiting()).has(point.UNIFIEDCODE)) await deletePoint(point)
}

/** A task with the patrol that was written for it, or a check. */
export async function deleteWork(table: string, GUID: string): Promise<boolean> {
  const patrols = await keysOf('tbl_xc_record', 'TASKGUID', GUID)
  if (!patrols) return false
  const { isUnsent } = await import('./offline/waiting')
  const unsent = await isUnsent('tbl_xc_record', GUID)
  const done = await dropWith([GUID, ...patrols], [drop(table, 'GUID', GUID), drop('tbl_xc_record', 'TASKGUID', GUID)])
  // What it said of the survey goes with it. Once it is on the server, that still waits for its declaration.
  if (done && unsent) await Promise.all((await leftUnder(GUID)).map((left) => forgetOffer(left)))
  return done
}
