/* Reads and writes the drawn ranges of a hazard point, on the server or in the phone's own table. */
import { NewGuid } from '@/core/ids'
import { hazardMarker } from '@/core/mapSymbols'
import type { RangeLayer } from '@/core/ranges'
import type { RangeRecord } from '@/core/records'
import { statusAfterEdit } from '@/core/uploadStatus'
import type { Database, Messages } from '@/platform/types'
import { fromDrawFeature } from '../editor/drawFeature'
import type { DrawFeature } from '../editor/shapes'
import { $db } from '../web/db'
import { EMPTY_SUCCESS, webRequests, type ReadResult } from '../web/requests'
import { serverUrl } from '../web/settings'

/** Data that the range map gets from its host page. */
export interface RangeHandover {
  userInfo: { userID?: string; userId?: string; token?: string; wkt?: string }
  /** Key of the record that the ranges belong to, in its data source. */
  Code: string
  /** Data source of that record; text or number. */
  Type: string | number
  rowData: {
    UNIFIEDCODE: string
    DISASTERNAME?: string
    DISASTERTYPE?: string
    LONGITUDE?: string | number
    LATITUDE?: string | number
  }
  isEdit: boolean
  loginflag: boolean
}

/** Fields that name the point and the layer of a range. */
type RangeSubject = {
  SPATIALNAME: string
  LAYERID: string
  DESCRIBE?: string
  SUBTYPE?: string
  BOUNDARY: string
}
/** Row of the phone's own table. */
interface RangeRow extends RangeRecord, RangeSubject {
  UPDATEUSER?: string
  ISUPLOAD: string
  DATASTATUS: string
}
/** Body of a request that saves a range on the server. */
type RangeBody = RangeSubject & { SUBCODE: string; SJLY?: string | number; SJLYID?: string }

/** A stored record of a range layer. */
export interface StoredRange {
  key: string
  BOUNDARY: string
  row?: RangeRow
}

export interface RangeStore {
  /** `undefined`: the stored records are unknown, so none may be overwritten. */
  load(layer: RangeLayer): Promise<StoredRange[] | undefined>
  /** Loads the layer again right before a save, without a message to the user. */
  reload(layer: RangeLayer): Promise<StoredRange[] | undefined>
  /**
   * Saves one record of a layer, a new one if `record` is missing. `tried`: what an earlier attempt to create the
   * record sent without a response. Returns the stored record, or the reason why it was not saved; '': no response.
   */
  save(layer: RangeLayer, BOUNDARY: string, record?: StoredRange, tried?: string): Promise<StoredRange | string>
  /** Message for the user after a save. */
  resultMessage(saved: boolean, isNew: boolean): string
}

/** Whether ranges of this data source need an approval, together with the record that they belong to. */
const needsApproval = (Type: RangeHandover['Type']) => ['1', '2', '3', '7'].includes(String(Type))

/** Fields that both stores save. */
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

export function onlineBody(handover: RangeHandover, layer: RangeLayer, BOUNDARY: string): RangeBody {
  const common = rangeSubject(handover, layer, BOUNDARY)
  return needsApproval(handover.Type)
    ? { ...common, SUBCODE: handover.rowData.UNIFIEDCODE, SJLY: handover.Type, SJLYID: handover.Code }
    : { ...common, SUBCODE: handover.Code }
}

interface LayerReply {
  resultdata?: RangeRecord[]
}

export function onlineStore(handover: RangeHandover, messages: Messages): RangeStore {
  const { tryData, getData, getPostData } = webRequests(messages)
  const isForApproval = needsApproval(handover.Type)
  const address = ({ LAYERID }: RangeLayer) => {
    const table = isForApproval ? 'TBL_SPATIALINFO_HISTORYApi' : 'TBL_SPATIALINFOApi'
    return serverUrl(
      `/api/${table}/GetDataLayer?${new URLSearchParams({ layerid: LAYERID, sjlyid: String(handover.Code) })}`,
    )
  }
  function rangesIn(read: ReadResult<LayerReply> | string): StoredRange[] | undefined {
    // A refused request returns its whole envelope, which does not show what is stored.
    if (typeof read === 'string' || !read.ok || (read.result && 'Success' in read.result)) return undefined
    return (read.result?.resultdata ?? []).map((row) => ({
      key: String(isForApproval ? row.GUID : row.SPATIALID),
      BOUNDARY: row.BOUNDARY,
    }))
  }
  return {
    load: async (layer) => rangesIn(await getData<LayerReply>(address(layer))),
    reload: async (layer) => rangesIn(await tryData<LayerReply>(address(layer))),
    async save(layer, BOUNDARY, record) {
      const operation = isForApproval ? 'SaveFormSH' : 'SaveEntity'
      const key = encodeURIComponent(record?.key ?? '')
      const reply = await getPostData<{ type?: unknown; message?: unknown; resultdata?: unknown }>(
        serverUrl(`/api/TBL_SPATIALINFOApi/${operation}?keyValue=${key}`),
        onlineBody(handover, layer, BOUNDARY),
        EMPTY_SUCCESS,
      )
      if (!reply) return ''
      if (Number(reply.type) !== 1) return String(reply.message || '服务器没有接受')
      if (record) return { ...record, BOUNDARY }
      if (typeof reply.resultdata === 'string' && reply.resultdata) return { key: reply.resultdata, BOUNDARY }
      // The response has no key for the new record: find the record by its text.
      return (await this.reload(layer))?.find((one) => one.BOUNDARY === BOUNDARY) ?? ''
    },
    resultMessage: (saved) => (saved ? '保存成功！' : '保存失败！'),
  }
}

const TABLE = 'tbl_spatialinfo_history'

const rowOf = (handover: RangeHandover, layer: RangeLayer, BOUNDARY: string) => ({
  ...rangeSubject(handover, layer, BOUNDARY),
  SUBCODE: handover.rowData.UNIFIEDCODE,
  SJLY: String(handover.Type),
  SJLYID: handover.Code,
})

/** `moved`: the records were copied from the server, which may have several for one layer. */
export function localStore(handover: RangeHandover, database: Database, moved = false): RangeStore {
  const db = $db(database)
  const { UNIFIEDCODE, LONGITUDE, LATITUDE } = handover.rowData
  const toStoredRange = (row: RangeRow): StoredRange => ({ key: row.SPATIALID, BOUNDARY: row.BOUNDARY, row })
  async function load({ SPATIALNAME }: RangeLayer) {
    // The phone may have a range of the point and one of a patrol: that of the opened record comes first.
    const sql = `SELECT * FROM ${TABLE} WHERE SUBCODE=? AND SPATIALNAME=? ORDER BY SJLYID=? DESC, id`
    const found = await db.queryAll(sql, [UNIFIEDCODE, SPATIALNAME, handover.Code])
    // Only one row per layer is used. A damaged row stays in the table beside its successor.
    return found.ok
      ? (found.rows as RangeRow[])
          .map(toStoredRange)
          .filter(isReadable)
          .slice(0, moved ? undefined : 1)
      : undefined
  }
  const saveExtra = (what: string, guid: string, record: object) =>
    db.queryAll('INSERT OR REPLACE INTO local_extra (tbl, guid, json) VALUES (?, ?, ?)', [
      what,
      guid,
      JSON.stringify(record),
    ])
  return {
    load,
    reload: load,
    async save(layer, BOUNDARY, record, tried) {
      const row = {
        ...rowOf(handover, layer, BOUNDARY),
        UPDATEUSER: handover.userInfo.userID || handover.userInfo.userId,
        GUID: record?.row?.GUID ?? NewGuid(),
        SPATIALID: record?.key ?? NewGuid(),
      }
      // The hazard point counts as changed too if it was uploaded before.
      void db.queryAll(`UPDATE tbl_hazardbasicinfo SET ISUPLOAD='3' WHERE UNIFIEDCODE=? AND ISUPLOAD='2'`, [
        UNIFIEDCODE,
      ])
      // Store the position with the range: the point itself may be missing on the phone when the range is opened again.
      void saveExtra('place', row.GUID, { LONGITUDE, LATITUDE })
      if (record?.row) {
        const changed = { ...row, ...statusAfterEdit(record.row) }
        const ran = await db.update(TABLE, changed, 'SPATIALID')
        if (!ran.ok) return ''
        // No row was changed: a download has replaced it meanwhile, so add a new one.
        if (ran.changes) return toStoredRange({ ...record.row, ...changed })
      }
      const newRow: RangeRow = { ...row, ISUPLOAD: '1', DATASTATUS: '1' }
      // The upload looks for this earlier attempt on the server before it creates another record.
      if (tried) await saveExtra('came', newRow.GUID, { ...newRow, BOUNDARY: tried })
      return (await db.add(TABLE, newRow)).ok ? toStoredRange(newRow) : ''
    },
    resultMessage(saved, isNew) {
      const uploadHint = saved && moved ? '已保存在手机上，有网络后请到“离线数据”上传' : ''
      return `范围表${isNew ? '新增' : '修改'}${saved ? '成功' : '失败'}！${uploadHint}`
    },
  }
}

/** Converts ranges from the server to rows of the phone's table. */
export const toPhoneRows = (handover: RangeHandover, layer: RangeLayer, ranges: StoredRange[]) =>
  ranges.map(({ key, BOUNDARY }) => ({ ...rowOf(handover, layer, BOUNDARY), GUID: key, SPATIALID: key }))

// ---- content of a record

/** Reads the stored list of shapes; `undefined` if the text is no list. */
export function readBoundary(text: unknown): DrawFeature[] | undefined {
  if (!text) return []
  try {
    const list: unknown = JSON.parse(String(text))
    return Array.isArray(list) ? (list as DrawFeature[]) : undefined
  } catch {
    return undefined
  }
}
export const isReadable = (record: StoredRange) => readBoundary(record.BOUNDARY) !== undefined

/** Whether two lists have the same shapes, in any order. */
export const haveSameShapes = (a: DrawFeature[], b: DrawFeature[]) => {
  const texts = (list: DrawFeature[]) => list.map((one) => JSON.stringify(one)).sort()
  return texts(a).join() === texts(b).join()
}

export interface LoadedRange {
  stored: StoredRange
  /** Entries that this page can't draw. A save sends them back unchanged. */
  kept: DrawFeature[]
  /** Shapes of the record as they were drawn when it was loaded. */
  drawn: DrawFeature[]
}

const keyOf = ({ stored }: LoadedRange) => stored.key

/** Whether a colleague has changed the layer since it was loaded. `sent`: texts of own saves that may have arrived. */
export const isChangedByColleague = (records: LoadedRange[], storedNow: StoredRange[], sent: string[]): boolean =>
  records.some((record) => !storedNow.some(({ key }) => key === keyOf(record))) ||
  storedNow.some(
    ({ key, BOUNDARY }) =>
      !sent.includes(BOUNDARY) && !records.some((one) => keyOf(one) === key && one.stored.BOUNDARY === BOUNDARY),
  )

/** Updates the loaded records to what is stored now. Known records stay the same objects: shapes refer to them. */
export const refreshRecords = (records: LoadedRange[], storedNow: StoredRange[]): LoadedRange[] =>
  storedNow.map((stored) => {
    const knownRecord = records.find((record) => keyOf(record) === stored.key)
    if (knownRecord?.stored.BOUNDARY === stored.BOUNDARY) return Object.assign(knownRecord, { stored })
    const list = readBoundary(stored.BOUNDARY) ?? []
    const kept = list.filter((shape) => !fromDrawFeature(shape))
    const drawn = list.filter((shape) => !kept.includes(shape))
    return Object.assign(knownRecord ?? {}, { stored, kept, drawn })
  })

/** For each stored record, the shapes that a colleague has added. `sent`: texts of own saves that may have arrived. */
export function shapesOfColleagues(records: LoadedRange[], storedNow: StoredRange[], sent: string[]): DrawFeature[][] {
  const texts = [...records.map(({ stored }) => stored.BOUNDARY), ...sent]
  const knownShapes = new Set(texts.flatMap((text) => readBoundary(text) ?? []).map((shape) => JSON.stringify(shape)))
  return storedNow.map(({ BOUNDARY }) =>
    (readBoundary(BOUNDARY) ?? []).filter((shape) => !knownShapes.has(JSON.stringify(shape))),
  )
}

export interface PlannedWrite {
  BOUNDARY: string
  record?: LoadedRange
}

/**
 * Plans what a save writes. New shapes go to the layer's first record. Every other record is written only if its own
 * shapes changed.
 */
export function planSave(
  shapes: DrawFeature[],
  originOf: (shape: DrawFeature) => unknown,
  records: LoadedRange[],
): PlannedWrite[] {
  const [first, ...others] = records
  const belongs = (shape: DrawFeature, record: LoadedRange) => originOf(shape) === record
  const text = (list: DrawFeature[], record?: LoadedRange) => JSON.stringify([...list, ...(record?.kept ?? [])])
  const shapesOfFirst = shapes.filter((shape) => !others.some((record) => belongs(shape, record)))
  return [
    { record: first, BOUNDARY: text(shapesOfFirst, first) },
    ...others.flatMap((record) => {
      const own = shapes.filter((shape) => belongs(shape, record))
      return haveSameShapes(own, record.drawn) ? [] : [{ record, BOUNDARY: text(own, record) }]
    }),
  ]
}

export const ICONS = '../../img/map-icons/disaster/'
export const hazardIcon = (DISASTERTYPE = '') => ICONS + (hazardMarker(DISASTERTYPE) ?? 'landslide16_2.png')
