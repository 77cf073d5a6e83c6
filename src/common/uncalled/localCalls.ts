/*
 * Calls on the phone database: dictionaries, drawn ranges and single records. No page of this app uses them: forms save
 * through `localRecords`, and src/hazard/offline/ uploads and downloads records.
 */
import { db, updateStatement, insertStatement, requireSafeSqlName, toColumnText } from '@/common/script/db/db'
import * as degrees from '@/common/script/db/degrees'
import { toHazardListRow, pickColumns } from '@/common/script/db/localRecords'
import { definitionOf, tableDefinitions } from '@/common/script/db/tableDefinitions'
import { responseBody200, endpoint } from '@/common/script/request'
import { session } from '@/common/script/session'
import { util } from '@/common/script/util'
import { kindByPointCode } from '@/core/kinds'
import { rangeLayers } from '@/core/ranges'
import { statusAfterEdit } from '@/core/uploadStatus'
import { database } from '@/platform/db'
import { files } from '@/platform/files'
import type { Row, Statement } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'

/**
 * Moves survey rows between the phone database and the server. An upload selects the rows of a
 * point, posts them through `send`, and marks a row after the server has accepted it. A download
 * requests a record through `fetchInto`, or a list of ranges, and stores it with `creat`. The
 * columns ISUPLOAD and DATASTATUS carry the state of a row between these steps, so edits, uploads
 * and downloads must keep them in step. Database failures reported by `database.run` are logged or
 * read as an empty result, and most callers are not told of them.
 */
const HISTORY_TABLES: Record<string, string> = {
  滑坡隐患: 'tbl_disasterhistorytable',
  崩塌隐患: 'tbl_disasterhistorytable',
  泥石流: 'tbl_disasterhistorytable',
  斜坡: 'tbl_disasterhistorytable',
  地面塌陷: 'tbl_collapsepit',
  地裂缝: 'tbl_collapsepit',
  地面沉降: 'tbl_settlementannualsurvey',
}
/**
 * Keys must match DISASTERTYPE exactly; 滑坡 and 滑坡隐患 lead to different tables. For a type without
 * an entry, `updateFormStatus` does nothing.
 */
const SURVEY_TABLES: Record<string, string> = {
  泥石流: 'tbl_debrisFlow',
  地面塌陷: 'tbl_collapse',
  地面沉降: 'tbl_landSettlement',
  地裂缝: 'tbl_landcrack',
  滑坡: 'tbl_landslip',
  崩塌隐患: 'tbl_avalanche_yhd',
  滑坡隐患: 'tbl_landslip_yhd',
}

type Rows = (rows: Row[]) => void

/** Requests one record from the server. */
const detail = endpoint({
  method: 'GET',
  path: (table: string, key: string) => `/api/${table}/GetFormJson/${key}`,
  credentials: session.hazardCredentials,
  reply: responseBody200<Row>,
})
/**
 * The path ignores the code, but the parameter must stay: path and query builders receive the same
 * arguments, and the query needs the code.
 */
const list = endpoint({
  method: 'GET',
  path: (table: string, _code: string) => `/api/${table}/GetListJson`,
  query: (_table, code) => [['UNIFIEDCODE', code]],
  credentials: session.hazardCredentials,
  reply: responseBody200<Row>,
})
const save = endpoint({
  method: 'POST',
  path: (table: string, _row: Row) => `/api/${table}/SaveForm`,
  data: (_table, row) => row,
  credentials: session.hazardCredentials,
  reply: responseBody200<Row>,
})

/**
 * A failed query gives an empty list, so callers cannot tell it from a query without matches.
 */
const select = async (sql: string, values: unknown[] = []): Promise<Row[]> => {
  const found = await database.run({ sql, values })
  return found.ok ? found.rows : []
}
/**
 * The statement is built inside this async function, so an error thrown while building it rejects
 * the promise instead of reaching the caller directly.
 */
async function runAndLog(action: string, make: () => Statement, [good, bad] = ['成功', '失败']): Promise<boolean> {
  const ran = await database.run(make())
  util.log(action + (ran.ok ? good : bad))
  return ran.ok
}

export const localCalls = {
  tableModuleID: 'dcd1d0aa-1d51-4142-ae82-db812158b0da',
  tableHistoryModuleID: 'dcd1d0aa-1d51-4142-ae82-db81226470da',
  disasterreportUploadModuleID: '86863CDB-BCA2-4083-87A6-6e5AD8154CCE',
  qcqfModuleID: 'D83F7E2E-FFD5-41AB-BE62-D3FA37590AF6',
  /** Range layers: the hazard body, the threatened area, the evacuation route. */
  layerId: { zhtfw: rangeLayers[0]!.LAYERID, wxfw: rangeLayers[1]!.LAYERID, cllx: rangeLayers[2]!.LAYERID },

  // ---- look-ups
  getXZQH(condition: string, values: unknown[], done: Rows): void {
    // `condition` is SQL text appended to the where clause, so it must be empty or start with
    // `and`. Its placeholders are filled from `values` in order.
    const sql = `select * from lr_base_area where length(F_AREACODE) = 6 ${condition} order by F_AREACODE`
    void select(sql, values).then(done)
  },
  getTownXZQH(parent: string, done: Rows): void {
    const sql = 'select * from lr_base_area where F_PARENTID = ? and length(F_AREACODE) = 9 order by F_AREACODE'
    void select(sql, [toColumnText(parent)]).then(done)
  },
  getDataItem(code: string, done: Rows): void {
    // Because of the left join, a dictionary that exists but has no items gives one row whose
    // value and name are null.
    const sql = `select distinct d.F_ITEMVALUE, d.F_ITEMNAME from BASE_DATAITEM h
      left join BASE_DATAITEMDETAIL d on d.F_ITEMID = h.F_ITEMID where h.F_ITEMCODE = ? order by d.F_ITEMVALUE`
    void select(sql, [code]).then(done)
  },

  // ---- rows of a hazard point, in the list of points and in the survey table
  saveHazardbasicinfo(record: Row, mode: string, type = ''): void {
    // An explicit type wins over the kind derived from the point code; if neither is known, the
    // kind is ''.
    const kind = type || kindByPointCode(record.UNIFIEDCODE)?.name || ''
    const table = tableDefinitions.tbl_hazardbasicinfo_history.name
    const add = mode === 'add'
    // A new row gets all columns. A changed row gets only the fields of the record, so that its other columns keep
    // their values.
    const row = toHazardListRow(record, kind, add)
    void runAndLog(add ? '灾害点表新增' : '灾害点表编辑', () =>
      add ? insertStatement(table, row) : updateStatement(table, row, 'UNIFIEDCODE'),
    )
  },
  updateHazardStatus(row: Row): void {
    void runAndLog('灾害点表更新状态', () => updateStatement('tbl_hazardbasicinfo', row, 'GUID'))
  },
  updateFormStatus(record: Row): void {
    // The status is compared as text, so 3 and '3' both pass. Any other status, or a type without
    // a survey table, leaves the database unchanged.
    const table = SURVEY_TABLES[record.DISASTERTYPE]
    if (String(record.ISUPLOAD) !== '3' || !table) return
    void runAndLog(`${table}灾害点表更新状态`, () => updateStatement(table, { GUID: record.GUID, ISUPLOAD: 3 }, 'GUID'))
  },

  // ---- drawn ranges
  async saveSpatial(range: Row, stored?: Row): Promise<void> {
    const [point] = await select('select * from tbl_hazardbasicinfo where UNIFIEDCODE = ?', [
      toColumnText(range.SUBCODE),
    ])
    // A point with status 2 goes to 3 when one of its ranges is saved. The update is not awaited,
    // so saving the range does not depend on it.
    if (String(point?.ISUPLOAD) === '2') localCalls.updateHazardStatus({ ...point, ISUPLOAD: 3 })
    if (stored?.SPATIALID) {
      // Taking over the stored key makes the update hit the existing row. `Object.assign` changes
      // the caller's `range` as well.
      Object.assign(range, { SPATIALID: stored.SPATIALID }, statusAfterEdit(stored))
      await runAndLog('范围表修改', () => updateStatement('tbl_spatialinfo', range, 'SPATIALID'))
    } else {
      Object.assign(range, { ISUPLOAD: 1, DATASTATUS: 1 })
      // The table has to exist before the insert, so this step must be awaited.
      await makeTable('tbl_spatialinfo', range)
      await runAndLog('范围表新增', () => insertStatement('tbl_spatialinfo', range))
    }
  },
  async deleteSpatial(range: Row): Promise<void> {
    const sql = 'delete from tbl_spatialinfo where SPATIALID = ?'
    await runAndLog('范围表删除', () => ({ sql, values: [toColumnText(range.SPATIALID)] }))
  },

  // ---- uploads
  async updateHistoryTable(table: string, row: Row, key: string): Promise<void> {
    // Set before the statement is built, so that the new status is part of the update. The
    // caller's row changes too.
    row.ISUPLOAD = 2
    await runAndLog(`${table}更新上传状态`, () => updateStatement(table, row, key))
  },
  async saveDisaterHistory({ UNIFIEDCODE, DISASTERTYPE }: Row): Promise<void> {
    const table = HISTORY_TABLES[DISASTERTYPE]
    if (!table) return
    // The table name can be put into the text because it comes from `HISTORY_TABLES`; a
    // placeholder can stand for a value but not for a table. Rows go one after another, and a
    // failed row does not stop the next.
    for (const row of await select(`select * from ${table} where UNIFIEDCODE = ?`, [toColumnText(UNIFIEDCODE)]))
      await send(table, row, 'GUID', '灾害史')
  },
  async infomationSave(code: string): Promise<void> {
    const [row] = await select('select * from tbl_disasterinformation where UNIFIEDCODE = ?', [code])
    if (row) await send('tbl_disasterinformation', row, 'UNIFIEDCODE', '灾害调查')
  },
  async spatialSave(code: string): Promise<void> {
    // Unlike the history upload, this stops at the first range that fails; later ranges keep their
    // status.
    for (const row of await select('select * from tbl_spatialinfo where SUBCODE = ?', [code]))
      if (!(await send('tbl_spatialinfo', row, 'SPATIALID', '范围'))) return
  },
  async hexiaoSave(code: string): Promise<void> {
    const [row] = await select('select * from tbl_xiaohao where UNIFIEDCODE = ?', [code])
    if (row) await send('tbl_xiaohao', row, 'GUID', '销号表')
  },
  /** Uploads the files of one record that were stored while the app was offline. */
  async uploadMediaImg(
    o: { unifiedCode: string; moduleId?: string; type?: string; token?: string },
    done?: (ok: boolean) => void,
  ): Promise<void> {
    // The condition and the values must change together: two placeholders with a type, one
    // without. `database.run` is used instead of `select` so that the failure text can be logged.
    const found = await database.run({
      sql: `select * from mediaTable where unifiedcode = ? ${o.type ? 'and type = ?' : ''}`,
      values: o.type ? [o.unifiedCode, o.type] : [o.unifiedCode],
    })
    if (!found.ok) return util.log(`selectSql mediaImg failed: ${found.error}`)
    for (const { path, fileName, ext, typeCode } of found.rows) {
      const file = { path, name: fileName, ext, type: '', size: 0 }
      const form = {
        Guid: o.unifiedCode,
        _moduleId: o.moduleId || localCalls.disasterreportUploadModuleID,
        _typeCode: typeCode,
        _fileName: fileName,
      }
      // The path is appended without a slash, so `baseUrl` must end with one.
      const address = `${systemConfig.baseUrl}api/MultimediaApi/ReportMultimedia`
      const reply = await files.upload(address, file, form, {
        Authorization: o.token || session.hazardCredentials().token || '',
      })
      // `done` runs per answered file, not once at the end: three answered files call it three
      // times, and a record without files never calls it.
      if (reply?.statusCode) done?.(true)
      else util.log(`${fileName}: no answer`)
    }
  },

  // ---- downloads
  async downloadDisaterHistory({ UNIFIEDCODE, DISASTERTYPE }: Row): Promise<void> {
    // An unknown type falls back to the general history table, whereas the upload skips such a
    // type.
    const table = HISTORY_TABLES[DISASTERTYPE] ?? 'tbl_disasterhistorytable'
    const reply = await list(`${table}Api`, toColumnText(UNIFIEDCODE))
    // The detail requests are started without waiting, so this method resolves before the records
    // are stored.
    for (const { guid } of reply?.Success ? (reply.Result?.rows ?? []) : [])
      void localCalls.historyGetDetail(table, guid)
  },
  historyGetDetail: (table: string, guid: string) => fetchInto(table, guid),
  downloadinfomation: (code: string) => fetchInto('tbl_disasterinformation', code),
  async downloadspatial(code: string): Promise<void> {
    const reply = await list('tbl_spatialinfoApi', code)
    // The answer may hold the list in `rows` or be the list itself; anything else counts as empty.
    // Ranges are stored in turn, so a table created for the first one exists before the next.
    const ranges = reply?.Success ? (reply.Result?.rows ?? reply.Result) : []
    for (const range of Array.isArray(ranges) ? ranges : []) await localCalls.creat('tbl_spatialinfo', range)
  },
  /**
   * Stores a downloaded record. If `tableDefinitions` lacks the table, creates a table with a column for each field of
   * the record.
   */
  async creat(table: string, record: Row): Promise<void> {
    const template = definitionOf(table)?.DTO
    // The two status values come after the spread and replace those of the server, which marks the
    // row as matching the server's copy.
    const row = { ...(template ? util.diff(template, record) : record), ISUPLOAD: 2, DATASTATUS: 4 }
    const columns = template ?? (await makeTable(table, row))
    await runAndLog(table, () => insertStatement(table, pickColumns(columns, row)), ['下载成功！', '下载失败！'])
  },
  /** Removes white space from the record's texts, and replaces empty values, 0 and the text 'null' by ''. */
  objcl(record: Row): Row {
    // Changes the record in place. ' A 1 ' becomes 'A1', and 0 becomes ''. The test for 'null'
    // comes before white space is removed, so ' null ' ends up as 'null'.
    for (const [key, value] of Object.entries(record)) {
      if (!value || value === 'null') record[key] = ''
      else if (typeof value === 'string') record[key] = value.replace(/\s+/g, '')
    }
    return record
  },

  ...degrees,
}

/**
 * Creates a table that has no definition, with the fields of `record` as its columns. Resolves with all columns of the
 * table.
 */
async function makeTable(table: string, record: Row): Promise<Row> {
  // Wraps the callback of `initTable` in a promise. The name is checked first because it becomes
  // part of the SQL text.
  await new Promise((done) => void db.initTable(requireSafeSqlName(table), record, done, true))
  // Reads the columns back from the database instead of using the record's fields, since an
  // existing table may have others. Columns GUID and ISUPLOAD give `{ GUID: '', ISUPLOAD: '' }`,
  // the shape `pickColumns` is given as a template.
  const columns = await select('select name from pragma_table_info(?)', [table])
  return Object.fromEntries(columns.map(({ name }) => [name, '']))
}

async function send(table: string, row: Row, key: string, label: string): Promise<boolean> {
  // A missing answer counts as a failure, just like an answer without `Success`.
  const ok = !!(await save(`${table}Api`, row))?.Success
  util.log(`${label}上传${ok ? '成功' : '失败'}`)
  // The row is marked after the server's success, so a failed upload keeps its old status and can
  // be sent again.
  if (ok) await localCalls.updateHistoryTable(table, row, key)
  return ok
}

async function fetchInto(table: string, key: string): Promise<void> {
  const reply = await detail(`${table}Api`, key)
  // Without success or without a record nothing is stored, and the caller gets no sign of it.
  if (reply?.Success && reply.Result) await localCalls.creat(table, localCalls.objcl(reply.Result))
}
