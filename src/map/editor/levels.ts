/* Which administrative level a view shows, and when the page must supply its data. No map library in here. */
import type { MapRange } from './shapes'

export type Extent4 = [west: number, south: number, east: number, north: number]

export interface Due {
  XZJB: string
  /** The one-band table calls without waiting for the view to settle. */
  extent?: Extent4
  atOnce?: true
}

const WHOLE_WORLD: Extent4 = [-180, -90, 180, 90]

/** Three by three views around the view: short pans need no new data. */
function grown([west, south, east, north]: Extent4): Extent4 {
  const width = east - west
  const height = north - south
  return [west - width, south - height, east + width, north + height]
}
const contains = (outer: Extent4, inner: Extent4) =>
  outer[0] <= inner[0] && outer[1] <= inner[1] && outer[2] >= inner[2] && outer[3] >= inner[3]

/** An animated flight to zoom 8 may end a hair below it. */
export const settled = (zoom: number) => Math.round(zoom * 1e6) / 1e6

export class LevelTracker {
  oldZoom = -10
  /** What the page has loaded at the data level, or is about to load; nothing at the administrative levels. */
  largeExtent?: Extent4

  constructor(private ranges: MapRange[]) {}

  private rangeOf = (zoom: number) => this.ranges.find((r) => r.RangeLow <= zoom && zoom < r.RangeHigh)

  /** The view changed its zoom, or only its centre. */
  changed(by: 'zoom' | 'pan', zoom: number, view: Extent4): Due | undefined {
    const before = this.rangeOf(this.oldZoom)
    const now = this.rangeOf(zoom)
    this.oldZoom = zoom

    if (this.ranges.length === 1)
      return now && now !== before ? { XZJB: now.RangeName, extent: WHOLE_WORLD, atOnce: true } : undefined

    const data = this.ranges.at(-1)!
    if (zoom < data.RangeLow) {
      this.largeExtent = undefined
      return now && now !== before ? { XZJB: now.RangeName } : undefined
    }
    if (this.largeExtent && (by === 'zoom' || contains(this.largeExtent, view))) return undefined
    this.area(view)
    return { XZJB: data.RangeName }
  }

  /** What to load at the data level, for the view as it is now. */
  area(view: Extent4): Extent4 {
    if (!this.largeExtent || !contains(this.largeExtent, view)) this.largeExtent = grown(view)
    return this.largeExtent
  }

  /** What the page shows there, after its question was answered or was not; nothing: the next pan asks. */
  shows(extent: Extent4 | undefined) {
    if (this.oldZoom >= this.ranges.at(-1)!.RangeLow) this.largeExtent = extent
  }
}
