/* Decides which administrative level a view shows, and when the page has to load data. Uses no map library. */
import type { MapRange } from './shapes'

export type Extent4 = [west: number, south: number, east: number, north: number]

export interface DataRequest {
  XZJB: string
  /** Given only for a table with one band, which asks at once instead of waiting for the view to settle. */
  extent?: Extent4
  atOnce?: true
}

const WHOLE_WORLD: Extent4 = [-180, -90, 180, 90]

/** Three times the width and height of the view, so that short pans need no new data. */
function grown([west, south, east, north]: Extent4): Extent4 {
  const width = east - west
  const height = north - south
  return [west - width, south - height, east + width, north + height]
}
const contains = (outer: Extent4, inner: Extent4) =>
  outer[0] <= inner[0] && outer[1] <= inner[1] && outer[2] >= inner[2] && outer[3] >= inner[3]

/** Rounds a zoom: an animation to zoom 8 may end slightly below it. */
export const roundZoom = (zoom: number) => Math.round(zoom * 1e6) / 1e6

export class LevelTracker {
  oldZoom = -10
  /** Area that the page has loaded at the data level, or is loading; `undefined` at the administrative levels. */
  largeExtent?: Extent4

  constructor(private ranges: MapRange[]) {}

  private rangeOf = (zoom: number) => this.ranges.find((r) => r.RangeLow <= zoom && zoom < r.RangeHigh)

  /** Call this when the zoom or the centre of the view changed. Returns the data that the page has to load, if any. */
  viewChanged(by: 'zoom' | 'pan', zoom: number, view: Extent4): DataRequest | undefined {
    const oldRange = this.rangeOf(this.oldZoom)
    const newRange = this.rangeOf(zoom)
    this.oldZoom = zoom

    if (this.ranges.length === 1)
      return newRange && newRange !== oldRange
        ? { XZJB: newRange.RangeName, extent: WHOLE_WORLD, atOnce: true }
        : undefined

    const dataRange = this.ranges.at(-1)!
    if (zoom < dataRange.RangeLow) {
      this.largeExtent = undefined
      return newRange && newRange !== oldRange ? { XZJB: newRange.RangeName } : undefined
    }
    if (this.largeExtent && (by === 'zoom' || contains(this.largeExtent, view))) return undefined
    this.areaToLoad(view)
    return { XZJB: dataRange.RangeName }
  }

  /** The area to load at the data level, for the current view. */
  areaToLoad(view: Extent4): Extent4 {
    if (!this.largeExtent || !contains(this.largeExtent, view)) this.largeExtent = grown(view)
    return this.largeExtent
  }

  /** Call this after a request, with the area that the page shows now. `undefined`: none, the next pan asks again. */
  setLoadedArea(extent: Extent4 | undefined) {
    if (this.oldZoom >= this.ranges.at(-1)!.RangeLow) this.largeExtent = extent
  }
}
