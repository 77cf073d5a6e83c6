/* Decides which administrative level a view shows, and when the page has to load data. Uses no map library. */
import type { ZoomRange } from './shapes'

export type Extent4 = [west: number, south: number, east: number, north: number]

export interface DataRequest {
  XZJB: string
  /** Given only if the map has a single zoom range: the whole world. */
  extent?: Extent4
  /** The page loads the data immediately, even while the map still moves. */
  atOnce?: true
}

const WHOLE_WORLD: Extent4 = [-180, -90, 180, 90]

/** Returns an area with three times the width and height of the view, so that short pans need no new data. */
function enlarged([west, south, east, north]: Extent4): Extent4 {
  const width = east - west
  const height = north - south
  return [west - width, south - height, east + width, north + height]
}
const contains = (outer: Extent4, inner: Extent4) =>
  outer[0] <= inner[0] && outer[1] <= inner[1] && outer[2] >= inner[2] && outer[3] >= inner[3]

/** Rounds a zoom, because an animation to zoom 8 may end at 7.9999999999. */
export const roundZoom = (zoom: number) => Math.round(zoom * 1e6) / 1e6

export class MapDataRequestPlanner {
  oldZoom = -10
  /**
   * Area whose points the page has loaded or is loading. `undefined`: there is none, for example while the map shows
   * regions.
   */
  largeExtent?: Extent4

  constructor(private ranges: ZoomRange[]) {}

  private rangeOf = (zoom: number) => this.ranges.find((r) => r.RangeLow <= zoom && zoom < r.RangeHigh)

  /**
   * Call this when the zoom or the centre of the view has changed. Returns which data the page has to load;
   * `undefined`: the page has to load nothing.
   */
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

  /** Returns the area whose points the page has to load for the current view. */
  areaToLoad(view: Extent4): Extent4 {
    if (!this.largeExtent || !contains(this.largeExtent, view)) this.largeExtent = enlarged(view)
    return this.largeExtent
  }

  /**
   * Call this after a request for points, with the area whose points the map shows now. `undefined`: the map shows no
   * points, so the next pan or zoom requests them again. Has no effect if the map shows regions by now.
   */
  setLoadedArea(extent: Extent4 | undefined) {
    if (this.oldZoom >= this.ranges.at(-1)!.RangeLow) this.largeExtent = extent
  }
}
