/* Saves the records of forms to the local tables, and notes for the upload what has changed and who changed it. */
import type { LocalRecords } from '@/common/types'
import { timeText } from '@/core/dates'
import { NewGuid } from '@/core/ids'
import { kindByTable } from '@/core/kinds'
import { statusAfterEdit } from '@/core/uploadStatus'
import { session } from '@/common/script/session'
import { util } from '@/common/script/util'
import { database } from '@/platform/db'
import { makeQueue } from '@/platform/queue'
import type { Database, Row, Statement } from '@/platform/types'
import { updateStatement, insertStatement, requireSafeSqlName, toColumnText } from './db'
import { definitionOf, tableDefinitions } from './tableDefinitions'

/**
 * Creates the table `local_extra`, which holds JSON about rows of other tables. If `tbl` is the name of a table, the
 * JSON has the fields without a column in that table; an upload must send them, too. Otherwise `tbl` is a type of
 * metadata, such as `AUTHOR_ROW_TYPE`.
 */
export const CREATE_LOCAL_EXTRA_SQL =
  'create table if not exists local_extra (tbl text, guid text, json text, primary key (tbl, guid))'

const HAZARD_LIST = tableDefinitions.tbl_hazardbasicinfo_history
const columnsOf = (table: string): Row => definitionOf(table)?.DTO ?? {}

/** Returns the fields of a record that have a column in a table, without those that are `undefined`. */
export function pickColumns(columns: Row, record: Row): Row {
  return Object.fromEntries(Object.entries(record).filter(([key, value]) => key in columns && value !== undefined))
}

/**
 * Returns a row for the list of hazard points, made from a survey record. `whole`: the row has all columns, and those
 * that the record lacks are empty.
 */
export function toHazardListRow(record: Row, type: string, whole: boolean): Row {
  const fields: Row = { ...record, DISASTERTYPE: type }
  if ('DISASTERUNITNAME' in record || whole) fields.DISASTERNAME = record.DISASTERUNITNAME ?? ''
  if ('COUNTYCODE' in record || whole) fields.COUNTY = record.COUNTYCODE ?? ''
  // The lists of hazard points show `CREATETIME` and `MODIFYTIME`, and are sorted by them.
  if (record.CREATORTIME) fields.CREATETIME = record.CREATORTIME
  if (record.UPDATETIME || record.CREATORTIME) fields.MODIFYTIME = record.UPDATETIME || record.CREATORTIME
  return whole ? util.diff(HAZARD_LIST.DTO, fields) : pickColumns(HAZARD_LIST.DTO, fields)
}

function saveExtraStatements(table: string, record: Row, guid: string): Statement[] {
  const columns = columnsOf(table)
  const extra = Object.fromEntries(Object.entries(record).filter(([key]) => !(key in columns) && key !== 'id'))
  if (!Object.keys(extra).length) return []
  return [
    {
      sql: `insert into local_extra (tbl, guid, json) values (?, ?, ?)
        on conflict do update set json = json_patch(json, excluded.json)`,
      values: [table.toLowerCase(), guid, JSON.stringify(extra)],
    },
  ]
}

/**
 * Returns the fields of a record that differ from its earlier version (`before`), and the fields whose names match
 * `always`.
 */
const changedIn = (record: Row, before: Row, always = /^$/): Row =>
  Object.fromEntries(
    Object.entries(record).filter(
      ([key, value]) =>
        value !== undefined && (always.test(key) || toColumnText(value ?? '') !== toColumnText(before[key] ?? '')),
    ),
  )
/**
 * Returns the fields of a survey record that are copied to the hazard point's row in the list: the changed fields, the
 * upload status and the time of the change. Other fields are left out, because the row may have its own values for
 * them.
 */
const listedChanges = (survey: Row, before: Row): Row => changedIn(survey, before, /^(ISUPLOAD|DATASTATUS|UPDATETIME)$/)

/**
 * Returns statements that replace a hazard point's code (`before`) by its new code in the drawn ranges. Most ranges
 * contain the code in both columns.
 */
export const rangeCodeStatements = (before: string, code: string): Statement[] =>
  ['SUBCODE', 'SJLYID'].map((column) => ({
    sql: `update tbl_spatialinfo_history set ${column} = ? where ${column} = ?`,
    values: [code, before],
  }))

/** The statements that save a record, and the key of its row. */
interface SaveStatements {
  guid: string
  statements: Statement[]
}
/** `loaded`: the stored row, unless the record is new. */
export function saveStatements(table: string, record: Row, loaded?: Row): SaveStatements {
  const kind = kindByTable(table)?.name
  const whole = kind && record.COUNTY ? { ...record, COUNTYCODE: record.COUNTY } : record
  return loaded ? changeStatements(table, kind, whole, loaded) : addStatements(table, kind, whole)
}

/** `kind`: the kind of hazard, if the table has surveys. */
function addStatements(table: string, kind: string | undefined, record: Row): SaveStatements {
  const columns = columnsOf(table)
  const guid = toColumnText(record.GUID) || NewGuid()
  const row: Row = { ...pickColumns(columns, record), GUID: guid, ISUPLOAD: '1', DATASTATUS: '1' }
  if (kind) Object.assign(row, { CREATORUSERID: session.userId(), CREATORTIME: timeText(), MODIFYTYPE: 'A' })
  const statements = [insertStatement(table, util.diff(columns, row)), ...saveExtraStatements(table, record, guid)]
  if (kind) statements.push(...listNewSurveyStatements(row, kind))
  return { guid, statements: [...statements, noteAuthorStatement(guid)] }
}
/**
 * Returns the statements for the list of hazard points. A point that was downloaded without its survey already has a row
 * in the list: update this row. Otherwise insert a row.
 */
function listNewSurveyStatements(survey: Row, kind: string): Statement[] {
  const code = toColumnText(survey.UNIFIEDCODE)
  const listRow = toHazardListRow(survey, kind, true)
  const columns = Object.keys(listRow)
  const insertIfMissing: Statement = {
    sql: `insert into ${HAZARD_LIST.name} (${columns.join(',')}) select ${columns.map(() => '?').join(',')}
      where not exists (select 1 from ${HAZARD_LIST.name} where UNIFIEDCODE = ? and UNIFIEDCODE <> '')`,
    values: [...columns.map((column) => toColumnText(listRow[column])), code],
  }
  if (!code) return [insertIfMissing]
  const changes = toHazardListRow(listedChanges(survey, {}), kind, false)
  return [updateStatement(HAZARD_LIST.name, changes, 'UNIFIEDCODE'), insertIfMissing]
}

/** Like `addStatements`, for a record that the phone already has. `loaded`: its row. */
function changeStatements(table: string, kind: string | undefined, record: Row, loaded: Row): SaveStatements {
  const guid = toColumnText(loaded.GUID)
  const row: Row = { ...pickColumns(columnsOf(table), record), ...statusAfterEdit(loaded), GUID: guid }
  if (kind) Object.assign(row, { UPDATEUSERID: session.userId(), UPDATETIME: timeText() })
  const statements = [updateStatement(table, row, 'GUID'), ...saveExtraStatements(table, record, guid)]
  if (kind && loaded.UNIFIEDCODE) {
    statements.push(updateListStatement(row, loaded, kind))
    const code = toColumnText(row.UNIFIEDCODE)
    if (code && code !== loaded.UNIFIEDCODE) statements.push(...rangeCodeStatements(loaded.UNIFIEDCODE, code))
  }
  return { guid, statements: [...statements, noteAuthorStatement(guid), deleteFailureStatement(guid)] }
}
/** Returns the statement that copies the changes of a survey to the list of hazard points. */
function updateListStatement(survey: Row, before: Row, kind: string): Statement {
  const changes = toHazardListRow(listedChanges(survey, before), kind, false)
  return updateStatement(HAZARD_LIST.name, changes, 'UNIFIEDCODE', before.UNIFIEDCODE)
}

/**
 * Rows of `local_extra` with this value in `tbl` contain the author of a pending change, because another user may start
 * the upload. If another user changes the record later, the first author stays.
 */
export const AUTHOR_ROW_TYPE = 'author'
export const noteAuthorStatement = (guid: string): Statement => {
  const { RealName, userName } = session.user()
  return {
    sql: 'insert or ignore into local_extra (tbl, guid, json) values (?, ?, ?)',
    values: [AUTHOR_ROW_TYPE, guid, JSON.stringify({ id: session.userId(), name: RealName || userName || '' })],
  }
}

/**
 * Rows of `local_extra` with this value in `tbl` contain the reason why the upload of a record failed. When the user
 * changes the record again, the reason is deleted.
 */
export const FAILURE_ROW_TYPE = 'reason'
const deleteFailureStatement = (guid: string): Statement => ({
  sql: 'delete from local_extra where tbl = ? and guid = ?',
  values: [FAILURE_ROW_TYPE, guid],
})

/**
 * Returns statements that replace a row by the server version. They store neither the user as the author nor the
 * current time, because the user has changed nothing.
 */
export function overwriteStatements(table: string, record: Row, before: Row): Statement[] {
  const kind = kindByTable(table)?.name
  const row = replaceNulls(util.diff(columnsOf(table), record))
  for (const state of ['ISUPLOAD', 'DATASTATUS']) delete row[state]
  row.GUID ||= before.GUID
  const statements = [
    updateStatement(table, row, 'GUID', before.GUID),
    { sql: 'delete from local_extra where tbl = ? and guid = ?', values: [table.toLowerCase(), before.GUID] },
    ...saveExtraStatements(table, record, toColumnText(row.GUID)),
  ]
  if (kind && before.UNIFIEDCODE) statements.push(updateListStatement(row, before, kind))
  return statements
}

/** Returns the row with '' in place of `null` and of the text 'null'. */
export const replaceNulls = (row: Row): Row =>
  Object.fromEntries(Object.entries(row).map(([key, value]) => [key, value === null || value === 'null' ? '' : value]))

/**
 * Queue for code that reads a row, changes it and writes it back. Without the queue, two such changes at the same time
 * could overwrite each other. Don't call `runInWriteQueue` or `localRecords.save` within such code and wait for the
 * result: the code would wait for itself forever.
 */
export const runInWriteQueue = makeQueue()

export function makeLocalRecords(base: Database): LocalRecords {
  const records: LocalRecords = {
    async find<T extends object = Row>(table: string, column: string, value: string) {
      const found = await base.run({
        sql: `select t.*, e.json as local_extra from ${requireSafeSqlName(table)} t
          left join local_extra e on e.tbl = ? and e.guid = t.GUID where t.${requireSafeSqlName(column)} = ? limit 1`,
        values: [table.toLowerCase(), toColumnText(value)],
      })
      if (!found.ok) return null
      if (!found.rows[0]) return undefined
      const { local_extra, ...row } = found.rows[0]
      const extra: Row = local_extra ? JSON.parse(local_extra) : {}
      // If a column was added to the table after this row was stored, its value is still in `local_extra`. Use that
      // value.
      for (const key of Object.keys(row)) if (row[key] === null && key in extra) delete row[key]
      return { ...extra, ...replaceNulls(row) } as T
    },

    save: (table, rec, loaded) =>
      runInWriteQueue(async () => {
        const existing = loaded ? await records.find(table, 'GUID', loaded.GUID) : undefined
        // Report a failure here: an update without a matching row would look like a successful save.
        if (loaded && !existing) return { ok: false, guid: toColumnText(loaded.GUID) }
        // Keep the status that an upload may have set since the record was opened.
        const { ISUPLOAD, DATASTATUS } = existing ?? {}
        const merged = existing ? { ...existing, ...changedIn(rec, loaded!), ISUPLOAD, DATASTATUS } : rec
        const { guid, statements } = saveStatements(table, merged, existing ?? undefined)
        return { ok: (await base.batch(statements)).ok, guid }
      }),
  }
  return records
}

export const localRecords = makeLocalRecords(database)
