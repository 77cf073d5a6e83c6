/* How ranges are stored. On the map, each range is a shape. A record contains the shapes of one layer, as JSON text in
   `BOUNDARY`. A layer usually has one record, but can have several. This file compares the records with the map. */
import type { RangeRecord } from '@/core/records'
import { fromDrawFeature } from '../editor/drawFeature'
import type { DrawFeature } from '../editor/shapes'

/** Fields of a record that the server and the phone have in common. */
export type RangeSubject = {
  SPATIALNAME: string
  LAYERID: string
  DESCRIBE?: string
  SUBTYPE?: string
  BOUNDARY: string
}
/** A record in the table `tbl_spatialinfo_history` of the phone database. */
export interface RangeRow extends Omit<RangeRecord, keyof RangeSubject>, RangeSubject {
  UPDATEUSER?: string
  ISUPLOAD: string
  DATASTATUS: string
}
/** A record on the server or on the phone. Drafts contain it, so the names of its fields can't change. */
export interface StoredRecord {
  key: string
  BOUNDARY: string
  /** Only for a record on the phone. */
  row?: RangeRow
}

/** A record that the map shows. Drafts contain it, so the names of its fields can't change. */
export interface ShownRecord {
  stored: StoredRecord
  /** Entries of `BOUNDARY` that this page can't draw. A save sends them back unchanged. */
  kept: DrawFeature[]
  /** Shapes of the record as they were when the record was loaded or last saved. */
  drawn: DrawFeature[]
}

/** Parses a stored list of shapes. `undefined`: the text is no list. */
export function parseBoundary(text: unknown): DrawFeature[] | undefined {
  if (!text) return []
  try {
    const list: unknown = JSON.parse(String(text))
    return Array.isArray(list) ? (list as DrawFeature[]) : undefined
  } catch {
    return undefined
  }
}
export const isReadable = (record: StoredRecord) => parseBoundary(record.BOUNDARY) !== undefined

/** Whether two lists contain the same shapes, in any order. */
export const haveSameShapes = (a: DrawFeature[], b: DrawFeature[]) => {
  const texts = (list: DrawFeature[]) => list.map((one) => JSON.stringify(one)).sort()
  return texts(a).join() === texts(b).join()
}

const keyOf = ({ stored }: ShownRecord) => stored.key

/** Whether a colleague has changed the layer since it was loaded. The user's own unconfirmed saves don't count. */
export function isLayerChangedByColleague(
  records: ShownRecord[],
  storedNow: StoredRecord[],
  unconfirmedSaves: string[],
): boolean {
  const isRemoved = (record: ShownRecord) => !storedNow.some(({ key }) => key === keyOf(record))
  const isUnchanged = ({ key, BOUNDARY }: StoredRecord) =>
    records.some((record) => keyOf(record) === key && record.stored.BOUNDARY === BOUNDARY)
  const isOwnSave = ({ BOUNDARY }: StoredRecord) => unconfirmedSaves.includes(BOUNDARY)
  return records.some(isRemoved) || storedNow.some((stored) => !isUnchanged(stored) && !isOwnSave(stored))
}

/**
 * Returns what the map shows, updated with the records that are stored now. Changes known records in place, because the
 * drawn shapes refer to these objects.
 */
export const updateShownRecords = (records: ShownRecord[], storedNow: StoredRecord[]): ShownRecord[] =>
  storedNow.map((stored) => {
    const knownRecord = records.find((record) => keyOf(record) === stored.key)
    if (knownRecord?.stored.BOUNDARY === stored.BOUNDARY) return Object.assign(knownRecord, { stored })
    const list = parseBoundary(stored.BOUNDARY) ?? []
    const kept = list.filter((shape) => !fromDrawFeature(shape))
    const drawn = list.filter((shape) => !kept.includes(shape))
    return Object.assign(knownRecord ?? {}, { stored, kept, drawn })
  })

/**
 * Returns the shapes that colleagues have added, as one list for each stored record. `unconfirmedSaves`: contents that
 * this user has sent.
 */
export function findShapesAddedByColleagues(
  records: ShownRecord[],
  storedNow: StoredRecord[],
  unconfirmedSaves: string[],
): DrawFeature[][] {
  const texts = [...records.map(({ stored }) => stored.BOUNDARY), ...unconfirmedSaves]
  const knownShapes = new Set(texts.flatMap((text) => parseBoundary(text) ?? []).map((shape) => JSON.stringify(shape)))
  return storedNow.map(({ BOUNDARY }) =>
    (parseBoundary(BOUNDARY) ?? []).filter((shape) => !knownShapes.has(JSON.stringify(shape))),
  )
}

export interface PlannedWrite {
  /** `undefined`: the save creates a record. */
  record?: ShownRecord
  /** The drawn shapes in `BOUNDARY`, which also contains the entries that this page can't draw. */
  shapes: DrawFeature[]
  BOUNDARY: string
}

/**
 * Returns the records to write for a save. The first record also gets the new shapes and is always written. If the
 * layer has no record, a new record gets them. Each other record is written only if the user changed its shapes.
 */
export function planRecordWrites(
  shapes: DrawFeature[],
  sourceRecordOf: (shape: DrawFeature) => unknown,
  [first, ...others]: ShownRecord[],
): PlannedWrite[] {
  const planWrite = (shapes: DrawFeature[], record?: ShownRecord) => ({
    record,
    shapes,
    BOUNDARY: JSON.stringify([...shapes, ...(record?.kept ?? [])]),
  })
  const shapesOfFirst = shapes.filter((shape) => !others.some((record) => sourceRecordOf(shape) === record))
  return [
    planWrite(shapesOfFirst, first),
    ...others.flatMap((record) => {
      const shapesOfRecord = shapes.filter((shape) => sourceRecordOf(shape) === record)
      return haveSameShapes(shapesOfRecord, record.drawn) ? [] : [planWrite(shapesOfRecord, record)]
    }),
  ]
}
