/*
 * The position of a declaration. The record has it in decimal degrees (`LONGITUDE`, `LATITUDE`). The form also has it in
 * degrees, minutes and seconds (`orzLongitude`, `orzLatitude`), in which the user can type it.
 */
import { readPosition } from '@/core/degrees'
import type { Declaration } from '@/core/records'
import { combineRecords, extractRecord } from '@/record/form/store'
import { systemConfig } from '@/static/config/systemConfig'
import { D_to_DFM, DFM_to_D, DFM_to_YSJWD } from './degrees'

/**
 * Returns the degrees, minutes and seconds that the form shows. If the record has none, they are computed from its
 * decimal position.
 */
export const degreeFields = ({ LONGITUDE, LATITUDE, orzLongitude, orzLatitude }: Declaration): Declaration =>
  combineRecords({
    orzLongitude: orzLongitude?.degree ? orzLongitude : D_to_DFM(LONGITUDE, 180),
    orzLatitude: orzLatitude?.degree ? orzLatitude : D_to_DFM(LATITUDE, 90),
  })
/** Returns all position fields of the declaration for a position in decimal degrees. */
export function fieldsFromPosition(LONGITUDE: string, LATITUDE: string): Declaration {
  const [x, y] = [D_to_DFM(LONGITUDE, 180), D_to_DFM(LATITUDE, 90)]
  return {
    LONGITUDE,
    LATITUDE,
    ...degreeFields({ LONGITUDE, LATITUDE }),
    ...(x && y && { YSJD: DFM_to_YSJWD(x), YSWD: DFM_to_YSJWD(y) }),
  }
}

/**
 * Initial position of a new point: the centre of the map. `hasPosition` treats a point at this position as a point
 * without one.
 */
export const defaultPosition = () => systemConfig.mapCenter.map((degree) => Number(degree).toFixed(6))
const hasPosition = ({ LONGITUDE, LATITUDE }: Declaration) =>
  readPosition(LONGITUDE, LATITUDE) && defaultPosition().join() !== [LONGITUDE, LATITUDE].join()

/** Converts the degrees, minutes and seconds of the form to a decimal position. `undefined`: they are not valid. */
function positionFromDegrees(record: Declaration): [string, string] | undefined {
  const longitude = DFM_to_D(extractRecord(record, 'orzLongitude'), 180)
  const latitude = DFM_to_D(extractRecord(record, 'orzLatitude'), 90)
  return longitude && latitude ? [longitude, latitude] : undefined
}
/**
 * Returns the position fields for the typed degrees, if the point has no position yet. In a new point, typed degrees
 * also replace a position that was picked on the map or saved before. `{}`: the record keeps its position.
 */
export function positionUpdateFromDegrees(record: Declaration, isNew = false): Declaration {
  const typedPosition = positionFromDegrees(record)
  if (!typedPosition) return {}
  if (!hasPosition(record)) return fieldsFromPosition(...typedPosition)
  if (!isNew) return {}
  // Compare in whole seconds: a position that was picked on the map is more exact than the degrees in the form.
  const { LONGITUDE, LATITUDE } = record
  const currentPosition = positionFromDegrees(degreeFields({ LONGITUDE, LATITUDE }))
  return currentPosition?.join() === typedPosition.join() ? {} : fieldsFromPosition(...typedPosition)
}

/** Returns the record with the position that the map has to show. `undefined`: the point has no position yet. */
export function recordWithMapPosition(record: Declaration, isNew: boolean): Declaration | undefined {
  const positionedRecord = { ...record, ...positionUpdateFromDegrees(record, isNew) }
  return hasPosition(positionedRecord) ? positionedRecord : undefined
}
