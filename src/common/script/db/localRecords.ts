import type { LocalRecords } from '@/common/types'
import { timeText } from '@/core/dates'
import { NewGuid } from '@/core/ids'
import { kindByTable } from '@/core/kinds'
import { changedStatus } from '@/core/uploadStatus'
import { session } from '@/common/script/session'
import { util } from '@/common/script/util'
import { database } from '@/platform/db'
import { makeQueue } from '@/platform/queue'
import type { Database, Row, Statement } from '@/platform/types'
import { change, insertion, nameOf, textOf } from './db'
import { definitionOf, tableDefinitions } from './tableDefinitions'

/** Fields that a table has no column for, as JSON beside the row: what came from the server goes back to it whole. */
export const EXTRA = 'create table if not exists local_extra (tbl text, guid text, json text, primary key (tbl, guid))'

const BASIC = tableDefinitions.tbl_hazardbasicinfo_history

/** The part of a record that fits a table, without the columns that the record lacks. */
export function fitting(columns: Row, record: Row): Row {
  return Object.fromEntries(Object.entries(record).filter(([key, value]) => key in columns && value !== undefined))
}

/** The basic-info row that goes with a survey record; with `whole` columns that the record lacks are emptied. */
export function basicInfo(record: Row, type: string, whole: boolean): Row {
  const own: Row = { ...record, DISASTERTYPE: type }
  if ('DISASTERUNITNAME' in record || whole) own.DISASTERNAME = record.DISASTERUNITNAME ?? ''
  if ('COUNTYCODE' in record || whole) own.COUNTY = record.COUNTYCODE ?? ''
  // The lists show and sort by these.
  if (record.CREATORTIME) own.CREATETIME = record.CREATORTIME
  if (record.UPDATETIME || record.CREATORTIME) own.MODIFYTIME = record.UPDATETIME || record.CREATORTIME
  return whole ? util.diff(BASIC.DTO, own) : fitting(BASIC.DTO, own)
}

function extraOf(table: string, columns: Row, record: Row, guid: string): Statement[] {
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

/** What of a record differs from an earlier one, and the fields that are told in any case. */
const changedIn = (record: Row, before: Row, told = /^$/): Row =>
  Object.fromEntries(
    Object.entries(record).filter(
      ([key, value]) => value !== undefined && (told.test(key) || textOf(value ?? '') !== textOf(before[key] ?? '')),
    ),
  )
/** What the listed row learns: it holds more than its survey record, whose empty fields must not wipe it. */
const news = (given: Row, before: Row): Row => changedIn(given, before, /^(ISUPLOAD|DATASTATUS|UPDATETIME)$/)

/** The ranges of a point follow its code: they name it by that, and in most cases their source too. */
export const rangesFollow = (before: string, code: string): Statement[] =>
  ['SUBCODE', 'SJLYID'].map((column) => ({
    sql: `update tbl_spatialinfo_history set ${column} = ? where ${column} = ?`,
    values: [code, before],
  }))

/** What one save runs, and the key of its row. */
export function planSave(table: string, record: Row, loaded?: Row): { guid: string; statements: Statement[] } {
  const columns: Row = definitionOf(table)?.DTO ?? {}
  const kind = kindByTable(table)?.name
  const rec: Row = kind && record.COUNTY ? { ...record, COUNTYCODE: record.COUNTY } : record
  const given = fitting(columns, rec)

  if (loaded) {
    const guid = textOf(loaded.GUID)
    Object.assign(given, changedStatus(loaded), { GUID: guid })
    if (kind) Object.assign(given, { UPDATEUSERID: session.userId(), UPDATETIME: timeText() })
    const statements = [change(table, given, 'GUID'), ...extraOf(table, columns, rec, guid)]
    if (kind && loaded.UNIFIEDCODE) {
      const listed = basicInfo(news(given, loaded), kind, false)
      statements.push(change(BASIC.name, listed, 'UNIFIEDCODE', loaded.UNIFIEDCODE))
      const code = textOf(given.UNIFIEDCODE)
      if (code && code !== loaded.UNIFIEDCODE) statements.push(...rangesFollow(loaded.UNIFIEDCODE, code))
    }
    return { guid, statements: [...statements, authored(guid), corrected(guid)] }
  }

  const guid = textOf(rec.GUID) || NewGuid()
  Object.assign(given, { GUID: guid, ISUPLOAD: '1', DATASTATUS: '1' })
  if (kind) Object.assign(given, { CREATORUSERID: session.userId(), CREATORTIME: timeText(), MODIFYTYPE: 'A' })
  const statements = [insertion(table, util.diff(columns, given)), ...extraOf(table, columns, rec, guid)]
  if (kind) {
    // The point may be listed already, downloaded without its survey record.
    const code = textOf(given.UNIFIEDCODE)
    const { sql, values } = insertion(BASIC.name, basicInfo(given, kind, true))
    if (code) statements.push(change(BASIC.name, basicInfo(news(given, {}), kind, false), 'UNIFIEDCODE'))
    statements.push({
      sql: `${sql.replace(/ values \((.*)\)$/, ' select $1')}
        where not exists (select 1 from ${BASIC.name} where UNIFIEDCODE = ? and UNIFIEDCODE <> '')`,
      values: [...values!, code],
    })
  }
  return { guid, statements: [...statements, authored(guid)] }
}

/**
 * Who changed a row that has not been sent since, kept beside it: the phone may have gone to somebody else by then.
 * Whoever adds to it does not take it over.
 */
export const AUTHOR = 'author'
export const authored = (guid: string): Statement => {
  const { RealName, userName } = session.user()
  return {
    sql: 'insert or ignore into local_extra (tbl, guid, json) values (?, ?, ?)',
    values: [AUTHOR, guid, JSON.stringify({ id: session.userId(), name: RealName || userName || '' })],
  }
}

/** Why a row was not sent when it was last tried: that holds no more once it was changed. */
export const REASON = 'reason'
const corrected = (guid: string): Statement => ({
  sql: 'delete from local_extra where tbl = ? and guid = ?',
  values: [REASON, guid],
})

/** Puts what the server has over a row, whole. That is no change of this phone's: nobody's name or time is noted. */
export function planTaken(table: string, record: Row, before: Row): Statement[] {
  const columns: Row = definitionOf(table)?.DTO ?? {}
  const kind = kindByTable(table)?.name
  const given = readable(util.diff(columns, record))
  for (const state of ['ISUPLOAD', 'DATASTATUS']) delete given[state]
  const guid = textOf((given.GUID ||= before.GUID))
  const statements = [
    change(table, given, 'GUID', before.GUID),
    { sql: 'delete from local_extra where tbl = ? and guid = ?', values: [table.toLowerCase(), before.GUID] },
    ...extraOf(table, columns, record, guid),
  ]
  if (kind && before.UNIFIEDCODE)
    statements.push(change(BASIC.name, basicInfo(news(given, before), kind, false), 'UNIFIEDCODE', before.UNIFIEDCODE))
  return statements
}

export const readable = (row: Row): Row =>
  Object.fromEntries(Object.entries(row).map(([key, value]) => [key, value === null || value === 'null' ? '' : value]))

/** Whoever reads a row and writes it again does so alone. */
export const inTurn = makeQueue()

export function makeLocalRecords(base: Database): LocalRecords {
  const records: LocalRecords = {
    async find<T extends object = Row>(table: string, column: string, value: string) {
      const found = await base.run({
        sql: `select t.*, e.json as local_extra from ${nameOf(table)} t
          left join local_extra e on e.tbl = ? and e.guid = t.GUID where t.${nameOf(column)} = ? limit 1`,
        values: [table.toLowerCase(), textOf(value)],
      })
      if (!found.ok) return null
      if (!found.rows[0]) return undefined
      const { local_extra, ...row } = found.rows[0]
      const extra: Row = local_extra ? JSON.parse(local_extra) : {}
      // A column that came later holds nothing yet, while its value still lies beside the row.
      for (const key of Object.keys(row)) if (row[key] === null && key in extra) delete row[key]
      return { ...extra, ...readable(row) } as T
    },

    save: (table, rec, loaded) =>
      inTurn(async () => {
        const there = loaded ? await records.find(table, 'GUID', loaded.GUID) : undefined
        // An update that meets no row would pass as a save.
        if (loaded && !there) return { ok: false, guid: textOf(loaded.GUID) }
        // What an upload has brought since it was opened stays.
        const { ISUPLOAD, DATASTATUS } = there ?? {}
        const now = there ? { ...there, ...changedIn(rec, loaded!), ISUPLOAD, DATASTATUS } : rec
        const { guid, statements } = planSave(table, now, there ?? undefined)
        return { ok: (await base.batch(statements)).ok, guid }
      }),
  }
  return records
}

export const localRecords = makeLocalRecords(database)
