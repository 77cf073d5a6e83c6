/*
 * Checks when `MapDataRequestPlanner` asks for data, by feeding it sequences of zooms and pans.
 * The planner remembers its last zoom and the loaded area, so each expectation depends on the
 * calls before it, and each sequence starts with a new planner.
 */
import { describe, expect, it } from 'vitest'
import { MapDataRequestPlanner, roundZoom, type Extent4 } from './levels'
import { defaluts } from './options'

const view: Extent4 = [110, 30, 112, 34]
const moved = (by: number): Extent4 => [110 + by, 30, 112 + by, 34]
const zooms = (...steps: number[]) => {
  const tracker = new MapDataRequestPlanner(defaluts().dataset.mapRanges!)
  return steps.map((zoom) => tracker.viewChanged('zoom', roundZoom(zoom), view)?.XZJB)
}

describe('administrative levels', () => {
  it('if the zoom reaches another administrative level, the map requests its data once', () => {
    expect(zooms(4, 4.5, 4.9, 5.1, 1)).toEqual(['市', undefined, undefined, '区', '省'])
  })
  it('if an animation to zoom 8 ends slightly below 8, the map still requests single points', () => {
    // 7.9999999999 is rounded to 8 and so falls in the last range. Zooms 9 and 12 reuse the loaded
    // area; 7 drops it, so the second 9 requests points again.
    expect(zooms(7.9999999999, 9, 12, 7, 9)).toEqual(['数据', undefined, undefined, '区', '数据'])
  })
  it('after a pan the map requests points again only if the view has left the loaded area', () => {
    const tracker = new MapDataRequestPlanner(defaluts().dataset.mapRanges!)
    tracker.viewChanged('zoom', 9, view)
    // The view is 2 wide and 4 high, and the area adds that much on each side: 110 - 2 = 108, 30 -
    // 4 = 26.
    expect(tracker.largeExtent).toEqual([108, 26, 114, 38])
    // The east edge is now 112 + 2 = 114, exactly the edge of the area, which still counts as
    // inside.
    expect(tracker.viewChanged('pan', 9, moved(2))).toBeUndefined()
    expect(tracker.viewChanged('pan', 9, moved(2.1))).toEqual({ XZJB: '数据' })
    expect(tracker.largeExtent![0]).toBeCloseTo(110.1)
    tracker.viewChanged('zoom', 6, view)
    expect(tracker.largeExtent).toBeUndefined()
    expect(tracker.viewChanged('pan', 6, moved(50))).toBeUndefined()
  })
  it('if a request for points failed, the map repeats it when the view leaves the area of the old points', () => {
    const tracker = new MapDataRequestPlanner(defaluts().dataset.mapRanges!)
    tracker.viewChanged('zoom', 9, view)
    const loaded = tracker.largeExtent
    expect(tracker.viewChanged('pan', 9, moved(9))).toBeDefined()
    // Puts the old area back, as after a failed request; otherwise the planner would keep the area
    // around `moved(9)`.
    tracker.setLoadedArea(loaded)
    expect(tracker.viewChanged('pan', 9, moved(1))).toBeUndefined()
    expect(tracker.viewChanged('pan', 9, moved(9))).toBeDefined()
    // Without this call the area around `moved(9)` would still contain `moved(9.1)`, and nothing
    // would be requested.
    tracker.setLoadedArea(undefined)
    expect(tracker.viewChanged('pan', 9, moved(9.1))).toBeDefined()
    // After the user has zoomed out, a late response is ignored: zooming in requests the points again.
    tracker.viewChanged('zoom', 6, view)
    // The last zoom, 6, is below 8, so this call must leave the area unset.
    tracker.setLoadedArea(loaded)
    expect(tracker.viewChanged('zoom', 9, view)).toBeDefined()
  })
  it('if the map has a single zoom range, it requests the data of the whole world only once', () => {
    const tracker = new MapDataRequestPlanner([{ RangeLow: 3, RangeHigh: 9, RangeName: '全部' }])
    expect(tracker.viewChanged('zoom', 2, view)).toBeUndefined()
    expect(tracker.viewChanged('zoom', 4, view)).toEqual({ XZJB: '全部', extent: [-180, -90, 180, 90], atOnce: true })
    expect(tracker.viewChanged('zoom', 5, view)).toBeUndefined()
  })
})
