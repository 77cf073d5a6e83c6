import { change, insertion } from '@/common/script/db/db'
import { localRecords } from '@/common/script/db/localRecords'
import { NewGuid } from '@/core/ids'
import { changedStatus } from '@/core/uploadStatus'
import { moveLocalMedia } from '@/components/m-video/localMedia'
import { database } from '@/platform/db'
import type { Row, Statement } from '@/platform/types'
import { same } from '@/record/merge'
import type { PlannedRow } from './dataSet'
import { CAME, dropBeside, keepBeside } from './beside'
import { hasNews, markDownloaded, watchChanges } from './downloaded'
import { rangesMoved } from './drawnRanges'
import type { Store, Stored } from './downloads'

/** Nobody's words: what only differs in them is the same. What was saved here with a network has the phone's times. */
const STAMPS = /^(id|ISUPLOAD|DATASTATUS|(CREATOR|UPDATE|MODIFY)(TIME|USERID))$/
/** It has the key of its survey record, to which all that is noted beside the key belongs, and the files. */
const LISTED = 'tbl_hazardbasicinfo_history'
const TASKS = 'tbl_task_assignment'
/** Without a network, tasks are listed as they lie in the table: the newest ones are looked for first. */
const toFront: Statement = {
  sql: `update ${TASKS} set id = (select min(id) - 1 from ${TASKS}) where id = last_insert_rowid()`,
}

/** The local row with that key, or else of that point; null when it cannot be told. */
async function findLocal({ table, row }: PlannedRow): Promise<Row | undefined | null> {
  const keys = [['GUID', row.GUID]]
  // One survey record and one listed row a point; tasks, checks and ranges may be several.
  if (/^tbl_(?!hc$|task|xc|spatial)/.test(table)) keys.push(['UNIFIEDCODE', row.UNIFIEDCODE])
  for (const [column, value] of keys.filter(([, value]) => value)) {
    const found = await localRecords.find(table, column!, value)
    if (found !== undefined) return found
  }
  return undefined
}

/** Writes a downloaded row. `mayOverwrite` is asked when another one is in its place; `loses`: with changes not sent. */
export const storeRow =
  (mayOverwrite: (planned: PlannedRow, loses: boolean) => Promise<boolean>): Store =>
  async (planned) => {
    const there = await findLocal(planned)
    if (there === null) return 'failed'
    if (!there) return write(planned)
    const differs = Object.entries({ ...planned.extra, ...planned.row }).some(
      ([key, value]) => !STAMPS.test(key) && !same(value, there[key]),
    )
    if (!differs) return 'stored'
    const loses = await hasNews(planned.table, there)
    return { answer: mayOverwrite(planned, loses).then((may) => (may ? write(planned, there) : 'refused')) }
  }

async function write({ table, row, extra, came }: PlannedRow, there?: Row): Promise<Stored> {
  const GUID = row.GUID || there?.GUID || NewGuid()
  const listed = table === LISTED
  const done = await database.batch([
    ...watchChanges(table),
    there
      ? change(table, { ...row, ...changedStatus(row), GUID }, 'GUID', there.GUID)
      : insertion(table, { ...row, GUID, ISUPLOAD: '1', DATASTATUS: '1' }),
    ...(!there && table === TASKS ? [toFront] : []),
    ...(there ? rangesMoved(there, row) : []),
    // What was noted about the changes goes with them.
    ...(there ? [dropBeside(there.GUID, ...(listed ? [table] : []))] : []),
    keepBeside(table.toLowerCase(), GUID, extra),
    ...(listed ? [] : [keepBeside(CAME, GUID, came)]),
    markDownloaded(table, GUID),
  ])
  if (!done.ok) return 'failed'
  if (there && there.GUID !== GUID && !listed) await moveLocalMedia(there.GUID, GUID)
  return 'stored'
}
