/* Stores for the ranges of a hazard point: one on the server, and two in the phone database. `rangeRecords.ts` explains
   what a record of ranges is. */
import { NewGuid } from '@/core/ids'
import type { RangeLayer } from '@/core/ranges'
import type { RangeRecord } from '@/core/records'
import { statusAfterEdit } from '@/core/uploadStatus'
import type { Database, Messages } from '@/platform/types'
import { $db } from '../web/db'
import { SUCCESS_WITHOUT_RESULT, createWebRequests, type ReadResult } from '../web/requests'
import { toServerUrl } from '../web/settings'
import { isReadable, type RangeRow, type RangeSubject, type ShownRecord, type StoredRecord } from './rangeRecords'

/** Data that the range map gets from its host page. */
export interface RangeHandover {
  userInfo: { userID?: string; userId?: string; token?: string; wkt?: string }
  /** Key of the source record, such as a patrol. This is the record for which the ranges are drawn. */
  Code: string
  /** Number of the data source that contains the source record. */
  Type: string | number
  rowData: {
    UNIFIEDCODE: string
    DISASTERNAME?: string
    DISASTERTYPE?: string
    LONGITUDE?: string | number
    LATITUDE?: string | number
  }
  /** Whether the user may draw ranges. */
  isEdit: boolean
  /** Whether the app was online when the map was opened. */
  loginflag: boolean
}

/** Body of a request that saves a record on the server. */
type RangeBody = RangeSubject & { SUBCODE: string; SJLY?: string | number; SJLYID?: string }

/** `reason`: why a save failed, for the user. `undefined`: unknown, for example because the server did not respond. */
export interface SaveFailure {
  reason: string | undefined
}
export const UNKNOWN_FAILURE: SaveFailure = { reason: undefined }

export interface RangeStore {
  /**
   * Loads the records of a layer. `undefined`: loading failed. The layer must not be saved then, because a save could
   * overwrite unknown records.
   */
  load(layer: RangeLayer): Promise<StoredRecord[] | undefined>
  /** Loads the layer again right before a save. Shows no message if this fails. `records`: what the map shows. */
  reload(layer: RangeLayer, records?: ShownRecord[]): Promise<StoredRecord[] | undefined>
  /**
   * Saves one record of a layer and returns the stored record. Without `record`, creates a new record; `earlierAttempt`
   * is then the content of an unconfirmed attempt to create it.
   */
  save(
    layer: RangeLayer,
    BOUNDARY: string,
    record?: StoredRecord,
    earlierAttempt?: string,
  ): Promise<StoredRecord | SaveFailure>
  /** Message for the user after a save. */
  resultMessage(saved: boolean, isNew: boolean): string
}

/** Whether ranges need an approval, like their source record. `Type`: the data source of this record. */
const needsApproval = (Type: RangeHandover['Type']) => ['1', '2', '3', '7'].includes(String(Type))

/** Returns the fields that are saved both on the server and on the phone. */
const rangeSubject = (
  { rowData }: RangeHandover,
  { SPATIALNAME, LAYERID }: RangeLayer,
  BOUNDARY: string,
): RangeSubject => ({
  SPATIALNAME,
  LAYERID,
  DESCRIBE: rowData.DISASTERNAME,
  SUBTYPE: rowData.DISASTERTYPE,
  BOUNDARY,
})

export function createRangeRequestBody(handover: RangeHandover, layer: RangeLayer, BOUNDARY: string): RangeBody {
  const common = rangeSubject(handover, layer, BOUNDARY)
  return needsApproval(handover.Type)
    ? { ...common, SUBCODE: handover.rowData.UNIFIEDCODE, SJLY: handover.Type, SJLYID: handover.Code }
    : { ...common, SUBCODE: handover.Code }
}

// ---- on the server
/** The calls for ranges that need an approval, and for all other ranges. `keyField`: the field with the record key. */
const CALLS = {
  withApproval: { readApi: 'TBL_SPATIALINFO_HISTORYApi', keyField: 'GUID', saveOperation: 'SaveFormSH' },
  withoutApproval: { readApi: 'TBL_SPATIALINFOApi', keyField: 'SPATIALID', saveOperation: 'SaveEntity' },
} as const

interface LayerReply {
  resultdata?: RangeRecord[]
}

export function createServerStore(handover: RangeHandover, messages: Messages): RangeStore {
  const { tryData, getData, getPostData } = createWebRequests(messages)
  const { readApi, keyField, saveOperation } = needsApproval(handover.Type) ? CALLS.withApproval : CALLS.withoutApproval
  const address = ({ LAYERID }: RangeLayer) =>
    toServerUrl(
      `/api/${readApi}/GetDataLayer?${new URLSearchParams({ layerid: LAYERID, sjlyid: String(handover.Code) })}`,
    )
  function recordsIn(read: ReadResult<LayerReply> | string): StoredRecord[] | undefined {
    if (typeof read === 'string' || !read.ok) return undefined
    // The body of a refusal has a field `Success` or `success`, and no records: the stored records are unknown.
    if (read.result && ('Success' in read.result || 'success' in read.result)) return undefined
    return (read.result?.resultdata ?? []).map((row) => ({ key: String(row[keyField]), BOUNDARY: row.BOUNDARY }))
  }
  const reload = async (layer: RangeLayer) => recordsIn(await tryData<LayerReply>(address(layer)))
  return {
    load: async (layer) => recordsIn(await getData<LayerReply>(address(layer))),
    reload,
    async save(layer, BOUNDARY, record) {
      const key = encodeURIComponent(record?.key ?? '')
      const reply = await getPostData<{ type?: unknown; message?: unknown; resultdata?: unknown }>(
        toServerUrl(`/api/TBL_SPATIALINFOApi/${saveOperation}?keyValue=${key}`),
        createRangeRequestBody(handover, layer, BOUNDARY),
        SUCCESS_WITHOUT_RESULT,
      )
      if (!reply) return UNKNOWN_FAILURE
      if (Number(reply.type) !== 1) return { reason: String(reply.message || '服务器没有接受') }
      if (record) return { ...record, BOUNDARY }
      if (typeof reply.resultdata === 'string' && reply.resultdata) return { key: reply.resultdata, BOUNDARY }
      // The response lacks the key of the new record: load the layer again and find the record by its content.
      return (await reload(layer))?.find((one) => one.BOUNDARY === BOUNDARY) ?? UNKNOWN_FAILURE
    },
    resultMessage: (saved) => (saved ? '保存成功！' : '保存失败！'),
  }
}

// ---- on the phone
const TABLE = 'tbl_spatialinfo_history'

const rowOf = (handover: RangeHandover, layer: RangeLayer, BOUNDARY: string) => ({
  ...rangeSubject(handover, layer, BOUNDARY),
  SUBCODE: handover.rowData.UNIFIEDCODE,
  SJLY: String(handover.Type),
  SJLYID: handover.Code,
})
const toStoredRecord = (row: RangeRow): StoredRecord => ({ key: row.SPATIALID, BOUNDARY: row.BOUNDARY, row })
/** Damaged rows are left out. They stay in the table. */
const toReadableRecords = (rows: RangeRow[]) => rows.map(toStoredRecord).filter(isReadable)

/** Returns functions that read and save the ranges of the hazard point in the phone database. */
function createRangeTable(handover: RangeHandover, database: Database) {
  const db = $db(database)
  const { UNIFIEDCODE, LONGITUDE, LATITUDE } = handover.rowData

  /** `undefined`: the phone database can't be read. */
  async function readRows({ SPATIALNAME }: RangeLayer): Promise<RangeRow[] | undefined> {
    // The phone may have ranges of several source records for the same hazard point: sort those of the opened source
    // record first.
    const sql = `SELECT * FROM ${TABLE} WHERE SUBCODE=? AND SPATIALNAME=? ORDER BY SJLYID=? DESC, id`
    const found = await db.queryAll(sql, [UNIFIEDCODE, SPATIALNAME, handover.Code])
    return found.ok ? (found.rows as RangeRow[]) : undefined
  }
  const saveMetadata = (type: string, guid: string, data: object) =>
    db.queryAll('INSERT OR REPLACE INTO local_extra (tbl, guid, json) VALUES (?, ?, ?)', [
      type,
      guid,
      JSON.stringify(data),
    ])
  /** Marks the hazard point as changed if it was uploaded before, so that it is uploaded again. */
  const markPointAsChanged = () =>
    db.queryAll(`UPDATE tbl_hazardbasicinfo SET ISUPLOAD='3' WHERE UNIFIEDCODE=? AND ISUPLOAD='2'`, [UNIFIEDCODE])

  type RowWithoutStatus = Omit<RangeRow, 'ISUPLOAD' | 'DATASTATUS'>
  /** 'absent': a download has replaced the row meanwhile. */
  async function updateRow(
    row: RowWithoutStatus,
    earlierRow: RangeRow,
  ): Promise<StoredRecord | SaveFailure | 'absent'> {
    const changed = { ...row, ...statusAfterEdit(earlierRow) }
    const updated = await db.update(TABLE, changed, 'SPATIALID')
    if (!updated.ok) return UNKNOWN_FAILURE
    return updated.changes ? toStoredRecord({ ...earlierRow, ...changed }) : 'absent'
  }
  async function addRow(row: RowWithoutStatus, earlierAttempt?: string): Promise<StoredRecord | SaveFailure> {
    const newRow: RangeRow = { ...row, ISUPLOAD: '1', DATASTATUS: '1' }
    // Store the earlier, unconfirmed attempt: the upload first checks whether the server has it, to avoid a second
    // record.
    if (earlierAttempt) await saveMetadata('came', newRow.GUID, { ...newRow, BOUNDARY: earlierAttempt })
    return (await db.add(TABLE, newRow)).ok ? toStoredRecord(newRow) : UNKNOWN_FAILURE
  }
  const save: RangeStore['save'] = async (layer, BOUNDARY, record, earlierAttempt) => {
    const row = {
      ...rowOf(handover, layer, BOUNDARY),
      UPDATEUSER: handover.userInfo.userID || handover.userInfo.userId,
      GUID: record?.row?.GUID ?? NewGuid(),
      SPATIALID: record?.key ?? NewGuid(),
    }
    // The mark stays even if the range can't be saved below.
    await markPointAsChanged()
    // Store the position of the hazard point with the range, because the phone may not have the hazard point itself.
    await saveMetadata('place', row.GUID, { LONGITUDE, LATITUDE })
    const updated = record?.row ? await updateRow(row, record.row) : 'absent'
    return updated === 'absent' ? addRow(row, earlierAttempt) : updated
  }
  return { readRows, save }
}
const phoneResultMessage = (saved: boolean, isNew: boolean) =>
  `范围表${isNew ? '新增' : '修改'}${saved ? '成功' : '失败'}！`

/**
 * Store on the phone for a map that was opened offline. It loads at most one record of a layer. `findPendingOfOthers`:
 * see `RangeHostFunctions`.
 */
export function createPhoneStore(
  handover: RangeHandover,
  database: Database,
  findPendingOfOthers = async (): Promise<string[]> => [],
): RangeStore {
  const { readRows, save } = createRangeTable(handover, database)
  async function load(layer: RangeLayer) {
    const rows = await readRows(layer)
    if (!rows) return undefined
    // Hide the pending ranges of other records from a user who draws: a save would move them to this record.
    const hiddenKeys = handover.isEdit ? await findPendingOfOthers() : []
    return toReadableRecords(rows.filter(({ SPATIALID }) => !hiddenKeys.includes(SPATIALID))).slice(0, 1)
  }
  return { load, reload: load, save, resultMessage: phoneResultMessage }
}

/**
 * Store on the phone for a map that was online and continues on the phone. The phone then has copies of the server's
 * records, possibly several for one layer.
 */
export function createPhoneStoreAfterOnline(handover: RangeHandover, database: Database): RangeStore {
  const { readRows, save } = createRangeTable(handover, database)
  async function load(layer: RangeLayer, records: ShownRecord[] = []) {
    const rows = await readRows(layer)
    // Leave out the ranges of other source records, as the server does. But if the map was opened offline, it may have
    // shown such ranges, and a restored draft then contains them.
    const isOfSourceRecord = (row: RangeRow) => (row.SJLYID || row.SUBCODE) === handover.Code
    const isShown = (row: RangeRow) => records.some(({ stored }) => stored.key === row.SPATIALID)
    return rows && toReadableRecords(rows.filter((row) => isOfSourceRecord(row) || isShown(row)))
  }
  const uploadHint = '已保存在手机上，有网络后请到“离线数据”上传'
  return {
    load,
    reload: load,
    save,
    resultMessage: (saved, isNew) => phoneResultMessage(saved, isNew) + (saved ? uploadHint : ''),
  }
}

/** Converts records from the server to rows of the phone's table for ranges. */
export const toPhoneRows = (handover: RangeHandover, layer: RangeLayer, records: StoredRecord[]) =>
  records.map(({ key, BOUNDARY }) => ({ ...rowOf(handover, layer, BOUNDARY), GUID: key, SPATIALID: key }))
