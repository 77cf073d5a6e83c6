/* Drawn ranges of a hazard point: one record a layer, on the server or in the phone's own table. */
import { NewGuid } from '@/core/ids'
import { typeIcon } from '@/core/fieldMap'
import type { RangeLayer } from '@/core/ranges'
import type { RangeRecord } from '@/core/records'
import { changedStatus } from '@/core/uploadStatus'
import type { Database, Messages } from '@/platform/types'
import { fromDrawFeature } from '../editor/drawFeature'
import type { DrawFeature } from '../editor/shapes'
import { $db } from '../web/db'
import { DONE, webRequests, type Read } from '../web/requests'
import { serverUrl } from '../web/settings'

/** What the host hands over. */
export interface RangeHandover {
  userInfo: { userID?: string; userId?: string; token?: string; wkt?: string }
  /** Key of the record in its data source. */
  Code: string
  /** Data source; text or number. */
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

/** What a range says about its point and layer. */
type About = {
  SPATIALNAME: string
  LAYERID: string
  DESCRIBE?: string
  SUBTYPE?: string
  BOUNDARY: string
}
/** As the phone's own table has it. */
interface RangeRow extends RangeRecord, About {
  UPDATEUSER?: string
  ISUPLOAD: string
  DATASTATUS: string
}
/** As the server takes it. */
type RangeBody = About & { SUBCODE: string; SJLY?: string | number; SJLYID?: string }

/** A stored record of the layer. */
export interface StoredRange {
  key: string
  BOUNDARY: string
  row?: RangeRow
}

export interface RangeStore {
  /** Undefined: not known, and nothing may be written over it. */
  load(layer: RangeLayer): Promise<StoredRange[] | undefined>
  /** The same right before a save, without a word to the person. */
  again(layer: RangeLayer): Promise<StoredRange[] | undefined>
  /**
   * Without a record a new one is made; `tried`: what an earlier try of it has sent without hearing back. The result is
   * what is stored now, or why it is not; '': nobody answered.
   */
  save(layer: RangeLayer, BOUNDARY: string, record?: StoredRange, tried?: string): Promise<StoredRange | string>
  /** What the person reads after a save. */
  outcome(saved: boolean, isNew: boolean): string
}

/** Sources whose ranges wait for approval with the record they came from. */
const isForApproval = (Type: RangeHandover['Type']) => ['1', '2', '3', '7'].includes(String(Type))

/** What both stores say about the point. */
const about = ({ rowData }: RangeHandover, { SPATIALNAME, LAYERID }: RangeLayer, BOUNDARY: string): About => ({
  SPATIALNAME,
  LAYERID,
  DESCRIBE: rowData.DISASTERNAME,
  SUBTYPE: rowData.DISASTERTYPE,
  BOUNDARY,
})

export function onlineBody(h: RangeHandover, layer: RangeLayer, BOUNDARY: string): RangeBody {
  const common = about(h, layer, BOUNDARY)
  return isForApproval(h.Type)
    ? { ...common, SUBCODE: h.rowData.UNIFIEDCODE, SJLY: h.Type, SJLYID: h.Code }
    : { ...common, SUBCODE: h.Code }
}

interface LayerReply {
  resultdata?: RangeRecord[]
}

export function onlineStore(h: RangeHandover, messages: Messages): RangeStore {
  const { tryData, getData, getPostData } = webRequests(messages)
  const approval = isForApproval(h.Type)
  const address = ({ LAYERID }: RangeLayer) => {
    const table = approval ? 'TBL_SPATIALINFO_HISTORYApi' : 'TBL_SPATIALINFOApi'
    return serverUrl(`/api/${table}/GetDataLayer?${new URLSearchParams({ layerid: LAYERID, sjlyid: String(h.Code) })}`)
  }
  function rangesIn(read: Read<LayerReply> | string): StoredRange[] | undefined {
    // A refusal is handed on whole; it says nothing about what is stored.
    if (typeof read === 'string' || !read.ok || (read.result && 'Success' in read.result)) return undefined
    return (read.result?.resultdata ?? []).map((row) => ({
      key: String(approval ? row.GUID : row.SPATIALID),
      BOUNDARY: row.BOUNDARY,
    }))
  }
  return {
    load: async (layer) => rangesIn(await getData<LayerReply>(address(layer))),
    again: async (layer) => rangesIn(await tryData<LayerReply>(address(layer))),
    async save(layer, BOUNDARY, record) {
      const operation = approval ? 'SaveFormSH' : 'SaveEntity'
      const key = encodeURIComponent(record?.key ?? '')
      const reply = await getPostData<{ type?: unknown; message?: unknown; resultdata?: unknown }>(
        serverUrl(`/api/TBL_SPATIALINFOApi/${operation}?keyValue=${key}`),
        onlineBody(h, layer, BOUNDARY),
        DONE,
      )
      if (!reply) return ''
      if (Number(reply.type) !== 1) return String(reply.message || '服务器没有接受')
      if (record) return { ...record, BOUNDARY }
      if (typeof reply.resultdata === 'string' && reply.resultdata) return { key: reply.resultdata, BOUNDARY }
      // The server kept the key to itself: the layer knows it.
      return (await this.again(layer))?.find((one) => one.BOUNDARY === BOUNDARY) ?? ''
    },
    outcome: (saved) => (saved ? '保存成功！' : '保存失败！'),
  }
}

const TABLE = 'tbl_spatialinfo_history'

const rowOf = (h: RangeHandover, layer: RangeLayer, BOUNDARY: string) => ({
  ...about(h, layer, BOUNDARY),
  SUBCODE: h.rowData.UNIFIEDCODE,
  SJLY: String(h.Type),
  SJLYID: h.Code,
})

/** `moved`: its records were read from the server, which may have several on a layer. */
export function localStore(h: RangeHandover, database: Database, moved = false): RangeStore {
  const db = $db(database)
  const { UNIFIEDCODE, LONGITUDE, LATITUDE } = h.rowData
  const stored = (row: RangeRow): StoredRange => ({ key: row.SPATIALID, BOUNDARY: row.BOUNDARY, row })
  async function load({ SPATIALNAME }: RangeLayer) {
    // The phone may have that of the point and one that a patrol has declared: first the one of the record that is opened.
    const sql = `SELECT * FROM ${TABLE} WHERE SUBCODE=? AND SPATIALNAME=? ORDER BY SJLYID=? DESC, id`
    const found = await db.queryAll(sql, [UNIFIEDCODE, SPATIALNAME, h.Code])
    // One row a layer; a damaged one stays as it is beside its successor.
    return found.ok
      ? (found.rows as RangeRow[])
          .map(stored)
          .filter(isReadable)
          .slice(0, moved ? undefined : 1)
      : undefined
  }
  const keepBeside = (what: string, guid: string, record: object) =>
    db.queryAll('INSERT OR REPLACE INTO local_extra (tbl, guid, json) VALUES (?, ?, ?)', [
      what,
      guid,
      JSON.stringify(record),
    ])
  return {
    load,
    again: load,
    async save(layer, BOUNDARY, record, tried) {
      const row = {
        ...rowOf(h, layer, BOUNDARY),
        UPDATEUSER: h.userInfo.userID || h.userInfo.userId,
        GUID: record?.row?.GUID ?? NewGuid(),
        SPATIALID: record?.key ?? NewGuid(),
      }
      // The point itself has changed too since it was uploaded.
      void db.queryAll(`UPDATE tbl_hazardbasicinfo SET ISUPLOAD='3' WHERE UNIFIEDCODE=? AND ISUPLOAD='2'`, [
        UNIFIEDCODE,
      ])
      // The point itself may not be on the phone, from where the range is opened again.
      void keepBeside('place', row.GUID, { LONGITUDE, LATITUDE })
      if (record?.row) {
        const changed = { ...row, ...changedStatus(record.row) }
        const ran = await db.update(TABLE, changed, 'SPATIALID')
        if (!ran.ok) return ''
        // None: a download has put another row in its place meanwhile.
        if (ran.changes) return stored({ ...record.row, ...changed })
      }
      const fresh: RangeRow = { ...row, ISUPLOAD: '1', DATASTATUS: '1' }
      // The upload looks for it before it makes another one.
      if (tried) await keepBeside('came', fresh.GUID, { ...fresh, BOUNDARY: tried })
      return (await db.add(TABLE, fresh)).ok ? stored(fresh) : ''
    },
    outcome(saved, isNew) {
      const place = saved && moved ? '已保存在手机上，有网络后请到“离线数据”上传' : ''
      return `范围表${isNew ? '新增' : '修改'}${saved ? '成功' : '失败'}！${place}`
    },
  }
}

/** Ranges of the server as rows of the phone. */
export const asRows = (h: RangeHandover, layer: RangeLayer, ranges: StoredRange[]) =>
  ranges.map(({ key, BOUNDARY }) => ({ ...rowOf(h, layer, BOUNDARY), GUID: key, SPATIALID: key }))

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
export const isReadable = (record: StoredRange) => readBoundary(record.BOUNDARY) !== undefined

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

const keyOf = ({ stored }: LoadedRange) => stored.key

/** Whether somebody else has changed the layer since it was loaded. `sent`: what may have arrived from here. */
export const isChangedThere = (records: LoadedRange[], there: StoredRange[], sent: string[]): boolean =>
  records.some((record) => !there.some(({ key }) => key === keyOf(record))) ||
  there.some(
    ({ key, BOUNDARY }) =>
      !sent.includes(BOUNDARY) && !records.some((one) => keyOf(one) === key && one.stored.BOUNDARY === BOUNDARY),
  )

/** The records as they are stored by now; those that are known stay the same objects, to which their shapes belong. */
export const adopt = (records: LoadedRange[], there: StoredRange[]): LoadedRange[] =>
  there.map((stored) => {
    const known = records.find((record) => keyOf(record) === stored.key)
    if (known?.stored.BOUNDARY === stored.BOUNDARY) return Object.assign(known, { stored })
    const list = readBoundary(stored.BOUNDARY) ?? []
    const kept = list.filter((shape) => !fromDrawFeature(shape))
    const drawn = list.filter((shape) => !kept.includes(shape))
    return Object.assign(known ?? {}, { stored, kept, drawn })
  })

/** Shapes that somebody else has drawn since, record by record. `sent`: what may have arrived from here. */
export function newShapes(records: LoadedRange[], there: StoredRange[], sent: string[]): DrawFeature[][] {
  const texts = [...records.map(({ stored }) => stored.BOUNDARY), ...sent]
  const known = new Set(texts.flatMap((text) => readBoundary(text) ?? []).map((shape) => JSON.stringify(shape)))
  return there.map(({ BOUNDARY }) =>
    (readBoundary(BOUNDARY) ?? []).filter((shape) => !known.has(JSON.stringify(shape))),
  )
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
export const hazardIcon = (DISASTERTYPE = '') => ICONS + (typeIcon(DISASTERTYPE) ?? 'landslide16_2.png')
