/* Moves the view of a map. Positions are shown in the middle of the part that the page does not cover. */
import type Map from 'ol/Map.js'
import type { FitOptions } from 'ol/View.js'
import { boundingExtent, containsCoordinate, type Extent } from 'ol/extent.js'
import type { LonLat } from '../web/common'

export type Position = [longitude: number | string, latitude: number | string]
export const toNumbers = (at: Position): LonLat => [Number(at[0]), Number(at[1])]

/** Zoom at which `moveTo` shows a position. */
const POSITION_ZOOM = 8

/** `coveredMargins`: returns how many pixels the page covers at the top, right, bottom and left edge of the map. */
export function createViewMoves(map: Map, coveredMargins: () => number[]) {
  const view = map.getView()
  /**
   * `coveredMargins` at the latest move, by the page or by the user's finger. Later the page may have opened or closed a
   * list without moving the map.
   */
  let margins = [0, 0, 0, 0]
  map.on('pointerdrag', () => void (margins = coveredMargins()))

  /** Shows a whole area. */
  function fit(extent: Extent, options?: FitOptions) {
    margins = options?.padding ?? coveredMargins()
    view.fit(extent, { size: map.getSize(), padding: margins, ...options })
  }
  /** Without a zoom in `options`, the map keeps its zoom. */
  const centerTo = (at: Position, options?: FitOptions) =>
    fit(boundingExtent([toNumbers(at)]), { minResolution: view.getResolution(), ...options })

  /** Pixel on which `centerTo` shows a position. */
  function centrePixel([top, right, bottom, left]: number[]) {
    const [width, height] = map.getSize() as [number, number]
    return [(width + left! - right!) / 2, (height + top! - bottom!) / 2]
  }
  /** Whether `moveTo` would not visibly change the map. A flight would still draw the whole map for a second. */
  function isShownAlready(at: Position) {
    const [x, y] = centrePixel(coveredMargins()) as [number, number]
    const [atX = Infinity, atY = 0] = map.getPixelFromCoordinate(toNumbers(at)) ?? []
    return Math.abs(view.getZoom()! - POSITION_ZOOM) < 0.01 && Math.hypot(atX - x, atY - y) < 2
  }

  return {
    fit,
    centerTo,
    /**
     * Moves the map to a position. From far above, jumps instead of flying, because the flight would enlarge the image
     * of all markers.
     */
    moveTo(at: Position) {
      const minResolution = view.getResolutionForZoom(POSITION_ZOOM)
      const isFarAbove = view.getResolution()! > 2 * minResolution
      // A running animation would move the map away again after the jump.
      if (isFarAbove) view.cancelAnimations()
      centerTo(at, { minResolution, duration: isFarAbove || isShownAlready(at) ? undefined : 1000 })
    },
    /** Changes the zoom. What the latest move has centred stays in its place. */
    zoomBy(step: number) {
      // The map for ranges sets the padding of the view.
      const centred = map.getCoordinateFromPixel(centrePixel(view.padding ?? margins)) as LonLat
      centerTo(centred, { padding: margins, minResolution: view.getResolutionForZoom(view.getZoom()! + step) })
    },
    /**
     * Returns a function that centres the map on a position, but does nothing if the user has moved the map since this
     * call.
     */
    centerLater() {
      const currentView = () => String([view.getCenter(), view.getZoom()])
      let viewBefore: string | undefined = currentView()
      // A running animation is no move by the user: compare with the view at the end of the animation.
      if (view.getAnimating()) {
        viewBefore = undefined
        map.once('moveend', () => (viewBefore = currentView()))
      }
      return (at: Position) => {
        const hasUserMovedMap = viewBefore !== undefined && viewBefore !== currentView()
        if (!hasUserMovedMap) centerTo(at)
      }
    },
    /** Returns a function that shows the current area again, or the position `at` if it lies outside this area. */
    returnLater(at: Position) {
      const extent = view.calculateExtent(map.getSize())
      const oldMargins = margins
      return () => {
        view.cancelAnimations()
        view.fit(extent, { size: map.getSize() })
        margins = oldMargins
        if (!containsCoordinate(extent, toNumbers(at))) centerTo(at)
      }
    },
  }
}
