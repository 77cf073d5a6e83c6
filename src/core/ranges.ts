/* Ranges are areas and routes that users draw for a hazard point. On the map, each range is a shape. A record stores
   the shapes of one layer. This file defines the layers, and the functions that the range map and its host page offer
   each other. */
import type { Row } from '@/platform/types'

export interface RangeLayer {
  SPATIALNAME: string
  LAYERID: string
  colour: string
}
/** The layers in the order of the legend. Only the first layer is visible when the map opens. */
export const rangeLayers: RangeLayer[] = [
  { SPATIALNAME: '灾害体范围', LAYERID: '1bdad8b0-a2d8-46f7-afb8-1c732f91194c', colour: 'rgba(255,0,0,0.8)' },
  { SPATIALNAME: '威胁范围', LAYERID: '24579016-d177-4429-b63d-97b10365a13b', colour: 'rgba(255,193,0,0.8)' },
  { SPATIALNAME: '撤离路线', LAYERID: '3317e6e3-1cee-4ced-b32a-0250911db3e7', colour: 'rgba(255,255,0,0.8)' },
]

/** Returns the key under which the phone stores unsaved shapes. `recordKey`: the record for which they were drawn. */
export const rangeDraftKey = (userId: unknown, code: string, recordKey: string): string =>
  `draft:${userId}:ranges:${code}:${recordKey}`

/**
 * How a point compares with the new point that has the same code on the phone. A new point was added on this phone, and
 * the server has not confirmed it yet.
 *
 * - `same`: it is this new point.
 * - `other`: only the code is the same. The ranges that the phone has for this code belong to the new point.
 * - `unknown`: there is such a new point, but nothing to compare it with.
 * - `none`: the phone has no new point with this code.
 */
export type NewPointComparison = 'same' | 'other' | 'unknown' | 'none'

/**
 * Functions that the host page offers to the range map. The map finds them as `host` in the options of its web-view.
 */
export interface RangeHostFunctions {
  isOffline(): boolean
  /** Compares the point of this map. Missing if the host page is of an earlier version and still open. */
  compareWithNewPoint?(): Promise<NewPointComparison>
  /** Whether the user has drawn on this layer offline and the drawing is not uploaded yet. */
  isPending(layer: RangeLayer): Promise<boolean>
  /** Returns the `SPATIALID` of the point's pending ranges that belong to other records. */
  findPendingOfOthers(): Promise<string[]>
  /** Asks the user whether to continue offline. */
  continueOffline(): Promise<boolean>
  /** Copies records from the server to the phone. `false`: the phone database failed. */
  saveOnPhone(records: Row[]): Promise<boolean>
  /**
   * Updates the local copy of one layer. Also adds new records, if the phone has the hazard point. `records`: all
   * records of the layer, as the server has them now.
   */
  updateLocalCopy(records: Row[]): Promise<void>
}

/**
 * Functions that the range map offers to its host page. The host page finds them as `drawing` in the options of the
 * web-view.
 */
export interface RangeMapFunctions {
  /**
   * If there are unsaved drawings, asks the user whether to lose them. `false`: the user wants to stay on the map.
   * Otherwise returns a function that discards the drawings.
   */
  confirmLeave(): Promise<false | (() => Promise<void>)>
}
