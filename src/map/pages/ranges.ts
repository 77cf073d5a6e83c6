/* Drawn ranges of a hazard point: one record a layer, on the server or in the phone's own table. */
import { NewGuid } from '@/core/ids'
import { typeIcon } from '@/core/fieldMap'
import type { RangeLayer } from '@/core/ranges'
import { changedStatus } from '@/core/uploadStatus'
import type { Database, Messages, Row } from '@/platform/types'
import type { DrawFeature } from '../editor/shapes'
import { $db } from '../web/db'
import { webRequests } from '../web/requests'
import { serverUrl } from '../web/settings'

/** What the host hands over. */
export interface RangeHandover {
  userInfo: Row
  /** Key of the record in its data source. */
  Code: string
  /** Data source; text or number. */
  Type: string | number
  rowData: Row
  isEdit: boolean
  loginflag: boolean
}

/** A stored record of the layer. */
export interface StoredRange {
  key: string
  BOUNDARY: string
  /** The phone's own row. */
  row?: Row
}

export interface RangeStore {
  /** Undefined: not known, and nothing may be written over it. */
  load(layer: RangeLayer): Promise<StoredRange[] | undefined>
  /** Without a record a new one is made. The result is what is stored now; undefined after a failure. */
  save(layer: RangeLayer, BOUNDARY: string, record?: StoredRange): Promise<StoredRange | undefined>
  /** What the person reads after a save. */
  outcome(saved: boolean, isNew: boolean): string
}

/** Sources whose ranges wait for approval with the record they came from. */
const isForApproval = (Type: RangeHandover['Type']) => ['1', '2', '3', '7'].includes(String(Type))

/** What both stores say about the point. */
const about = ({ rowData }: RangeHandover, { SPATIALNAME, LAYERID }: RangeLayer, BOUNDARY: string) => ({
  SPATIALNAME,
  LAYERID,
  DESCRIBE: rowData.DISASTERNAME,
  SUBTYPE: rowData.DISASTERTYPE,
  BOUNDARY,
})

export function onlineBody(h: RangeHandover, layer: RangeLayer, BOUNDARY: string): Row {
  const common = about(h, layer, BOUNDARY)
  return isForApproval(h.Type)
    ? { ...common, SUBCODE: h.rowData.UNIFIEDCODE, SJLY: h.Type, SJLYID: h.Code }
    : { ...common, SUBCODE: h.Code }
}

function onlineStore(h: RangeHandover, messages: Messages): RangeStore {
  const { getData, getPostData } = webRequests(messages)
  const approval = isForApproval(h.Type)
  /** New records, by layer, whose save had no answer: the server may have made them all the same. */
  const unanswered = new Map<string, string>()
  return {
    async load({ LAYERID }) {
      const table = approval ? 'TBL_SPATIALINFO_HISTORYApi' : 'TBL_SPATIALINFOApi'
      const query = new URLSearchParams({ layerid: LAYERID, sjlyid: String(h.Code) })
      const read = await getData<{ resultdata?: Row[] }>(serverUrl(`/api/${table}/GetDataLayer?${query}`))
      // A refusal is handed on whole; it says nothing about what is stored.
      if (!read.ok || (read.result && 'Success' in read.result)) return undefined
      return (read.result?.resultdata ?? []).map((row) => ({
        key: String(row[approval ? 'GUID' : 'SPATIALID']),
        BOUNDARY: row.BOUNDARY,
      }))
    },
    async save(layer, BOUNDARY, record) {
      const before = record ? undefined : unanswered.get(layer.LAYERID)
      if (before) {
        const there = await this.load(layer)
        if (!there) return undefined
        record = there.find((one) => one.BOUNDARY === before)
      }
      if (!record) unanswered.set(layer.LAYERID, BOUNDARY)
      const operation = approval ? 'SaveFormSH' : 'SaveEntity'
      const key = encodeURIComponent(record?.key ?? '')
      const reply = await getPostData<{ type?: unknown; resultdata?: unknown }>(
        serverUrl(`/api/TBL_SPATIALINFOApi/${operation}?keyValue=${key}`),
        onlineBody(h, layer, BOUNDARY),
      )
      if (!reply || Number(reply.type) !== 1) return undefined
      unanswered.delete(layer.LAYERID)
      if (record) return { ...record, BOUNDARY }
      if (typeof reply.resultdata === 'string' && reply.resultdata) return { key: reply.resultdata, BOUNDARY }
      // The server kept the key to itself: the layer knows it.
      return (await this.load(layer))?.[0] ?? { key: '', BOUNDARY }
    },
    outcome: (saved) => (saved ? '保存成功！' : '保存失败！'),
  }
}

const TABLE = 'tbl_spatialinfo_history'

function localStore(h: RangeHandover, database: Database): RangeStore {
  const db = $db(database)
  const { UNIFIEDCODE } = h.rowData
  const stored = (row: Row): StoredRange => ({ key: row.SPATIALID, BOUNDARY: row.BOUNDARY, row })
  return {
    async load({ SPATIALNAME }) {
      const found = await db.queryAll(`SELECT * FROM ${TABLE} WHERE SUBCODE=? AND SPATIALNAME=? ORDER BY id`, [
        UNIFIEDCODE,
        SPATIALNAME,
      ])
      // One row a layer; a damaged one stays as it is beside its successor.
      return found.ok ? found.rows.map(stored).filter(isReadable).slice(0, 1) : undefined
    },
    async save(layer, BOUNDARY, record) {
      const row: Row = {
        ...about(h, layer, BOUNDARY),
        SUBCODE: UNIFIEDCODE,
        SJLY: h.Type,
        SJLYID: h.Code,
        UPDATEUSER: h.userInfo.userID,
        GUID: record?.row?.GUID ?? NewGuid(),
        SPATIALID: record?.key ?? NewGuid(),
      }
      // The point itself has changed too since it was uploaded.
      void db.queryAll(`UPDATE tbl_hazardbasicinfo SET ISUPLOAD='3' WHERE UNIFIEDCODE=? AND ISUPLOAD='2'`, [
        UNIFIEDCODE,
      ])
      if (record?.row) {
        const changed = { ...row, ...changedStatus(record.row) }
        const ran = await db.update(TABLE, changed, 'SPATIALID')
        if (!ran.ok) return undefined
        // None: a download has put another row in its place meanwhile.
        if (ran.changes) return stored({ ...record.row, ...changed })
      }
      const fresh = { ...row, ISUPLOAD: '1', DATASTATUS: '1' }
      return (await db.add(TABLE, fresh)).ok ? stored(fresh) : undefined
    },
    outcome: (saved, isNew) => `范围表${isNew ? '新增' : '修改'}${saved ? '成功' : '失败'}！`,
  }
}

export const rangeStore = (h: RangeHandover, database: Database, messages: Messages): RangeStore =>
  h.loginflag ? onlineStore(h, messages) : localStore(h, database)

// ---- what is in a record

/** The stored list; undefined when the text is none. */
export function readBoundary(text: unknown): DrawFeature[] | undefined {
  if (!text) return []
  try {
    const list: unknown = JSON.parse(String(text))
    return Array.isArray(list) ? (list as DrawFeature[]) : undefined
  } catch {
    return undefined
  }
}
const isReadable = (record: StoredRange) => readBoundary(record.BOUNDARY) !== undefined

/** Order means nothing in a list of shapes. */
export const sameShapes = (a: DrawFeature[], b: DrawFeature[]) => {
  const texts = (list: DrawFeature[]) => list.map((one) => JSON.stringify(one)).sort()
  return texts(a).join() === texts(b).join()
}

export interface LoadedRange {
  stored: StoredRange
  /** Entries that this page cannot draw; they go back as they came. */
  kept: DrawFeature[]
  /** Its shapes as they were drawn. */
  drawn: DrawFeature[]
}
export interface Write {
  BOUNDARY: string
  record?: LoadedRange
}

/**
 * What a save writes: new shapes join the layer's first record, every other record gets its own shapes, if they changed.
 */
export function planSave(
  shapes: DrawFeature[],
  originOf: (shape: DrawFeature) => unknown,
  records: LoadedRange[],
): Write[] {
  const [first, ...others] = records
  const belongs = (shape: DrawFeature, record: LoadedRange) => originOf(shape) === record
  const text = (list: DrawFeature[], record?: LoadedRange) => JSON.stringify([...list, ...(record?.kept ?? [])])
  const rest = shapes.filter((shape) => !others.some((record) => belongs(shape, record)))
  return [
    { record: first, BOUNDARY: text(rest, first) },
    ...others.flatMap((record) => {
      const own = shapes.filter((shape) => belongs(shape, record))
      return sameShapes(own, record.drawn) ? [] : [{ record, BOUNDARY: text(own, record) }]
    }),
  ]
}

export const ICONS = '../../img/map-icons/disaster/'
export const hazardIcon = (DISASTERTYPE: string) => ICONS + (typeIcon(DISASTERTYPE) ?? 'landslide16_2.png')
