import { change, insertion, nameOf, textOf } from '@/common/script/db/db'
import { NewGuid } from '@/core/ids'
import { changedStatus } from '@/core/uploadStatus'
import { moveLocalMedia } from '@/components/m-video/localMedia'
import { database } from '@/platform/db'
import type { Row } from '@/platform/types'
import type { PlannedRow } from './dataSet'
import { CAME, dropBeside, keepBeside } from './beside'
import { isUntouched, markDownloaded, watchChanges } from './downloaded'
import type { Store, Stored } from './downloads'

const STATUS = ['id', 'ISUPLOAD', 'DATASTATUS']

/** The local row with that key, or else of that point; undefined when it cannot be told. */
async function findLocal({ table, row }: PlannedRow): Promise<Row | false | undefined> {
  const keys = [['GUID', row.GUID]]
  // One survey record and one listed row a point; tasks, checks and ranges may be several.
  if (/^tbl_(?!hc$|task|xc|spatial)/.test(table)) keys.push(['UNIFIEDCODE', row.UNIFIEDCODE])
  for (const [column, value] of keys.filter(([, value]) => value)) {
    const found = await database.run({ sql: `select * from ${nameOf(table)} where ${column} = ?`, values: [value] })
    if (!found.ok) return undefined
    if (found.rows[0]) return found.rows[0]
  }
  return false
}

/** Changes of this phone that the server has not got. */
async function hasNews({ table }: PlannedRow, { GUID, ISUPLOAD }: Row): Promise<boolean> {
  if (String(ISUPLOAD) === '2') return false
  const sql = `select 1 from ${nameOf(table)} t where t.GUID = ? and ${isUntouched(table)}`
  const found = await database.run({ sql, values: [GUID] })
  return !found.ok || !found.rows.length
}

/** Writes a downloaded row. `mayOverwrite` is asked when another one is in its place; `loses`: with changes not sent. */
export const storeRow =
  (mayOverwrite: (planned: PlannedRow, loses: boolean) => Promise<boolean>): Store =>
  async (planned) => {
    const { row } = planned
    const there = await findLocal(planned)
    if (there === undefined) return 'failed'
    if (!there) return write(planned, false)
    const differs = Object.keys(row).some((key) => !STATUS.includes(key) && row[key] !== textOf(there[key] ?? ''))
    if (!differs) return 'stored'
    const loses = await hasNews(planned, there)
    return { answer: mayOverwrite(planned, loses).then((may) => (may ? write(planned, there) : 'refused')) }
  }

async function write({ table, row, extra, came }: PlannedRow, there: Row | false): Promise<Stored> {
  const GUID = row.GUID || (there && there.GUID) || NewGuid()
  const done = await database.batch([
    ...watchChanges(table),
    there
      ? change(table, { ...row, ...changedStatus(row), GUID }, 'GUID', there.GUID)
      : insertion(table, { ...row, GUID, ISUPLOAD: '1', DATASTATUS: '1' }),
    // What was noted about the changes goes with them.
    ...(there ? [dropBeside(there.GUID)] : []),
    keepBeside(table.toLowerCase(), GUID, extra),
    keepBeside(CAME, GUID, came),
    markDownloaded(table, GUID),
  ])
  if (!done.ok) return 'failed'
  if (there && there.GUID !== GUID) await moveLocalMedia(there.GUID, GUID)
  return 'stored'
}
