/* Computes where the bottom sheet stops after a drag, and which gestures a touch triggers. */

/**
 * Positions of the bottom sheet, as distances from the top of the window to its top edge: fully open (`h1`), half open
 * (`h2`), and closed to a handle (`h3`).
 */
export interface SheetStops {
  h1: number
  h2: number
  h3: number
}
/** Height of the closed sheet in pixels. Only its handle is visible then. */
export const HANDLE_HEIGHT = 41

export const createSheetStops = (windowHeight: number, h1 = 80): SheetStops => ({
  h1,
  h2: Math.trunc(windowHeight * 0.6),
  h3: windowHeight - HANDLE_HEIGHT,
})

export interface SheetPosition {
  top: number
  /** Whether the header of the sheet is visible. Missing: the header stays as it is. */
  expanded?: boolean
}

const SHORT_DRAG = 40

/**
 * Returns where the sheet stops after a drag. `eventY` is its top edge before the drag, `cha` the distance that the
 * finger moved (negative: upwards).
 */
export function findStopAfterDrag(eventY: number, cha: number, { h1, h2, h3 }: SheetStops): SheetPosition {
  if (Math.abs(cha) <= SHORT_DRAG) return { top: eventY }
  if (cha < 0) {
    if (eventY === h3) return { top: -cha > h3 - h2 ? h1 : h2, expanded: true }
    return { top: eventY === h2 ? h1 : Math.max(h1, eventY + cha), expanded: true }
  }
  return eventY === h1 && cha <= h2 ? { top: h2, expanded: true } : { top: h3, expanded: false }
}

/** Returns the sheet's top edge during a drag: `asked`, or the old `top` if `asked` is outside the allowed range. */
export const limitSheetTop = (top: number, asked: number, { h1, h3 }: SheetStops) =>
  asked >= h1 && asked <= h3 ? asked : top

/** Returns the sheet's top edge after the window changed its size. A half-open sheet, for example, stays half open. */
export function findTopAfterResize(top: number, before: SheetStops, after: SheetStops): number {
  const stop = (['h1', 'h2', 'h3'] as const).find((name) => before[name] === top)
  return stop ? after[stop] : Math.min(Math.max(top, after.h1), after.h3)
}

export type Gesture = 'tap' | 'longtap' | 'swipe' | 'swipeleft' | 'swiperight' | 'swipeup' | 'swipedown'

/**
 * Returns the gestures of a touch. A tap is short (not `held`) and without any movement (not `moved`). A movement of up
 * to 10 pixels sideways and 100 pixels up or down is neither a tap nor a swipe.
 */
export function recognizeGestures(disX: number, disY: number, held: boolean, moved: boolean): Gesture[] {
  if (Math.abs(disX) <= 10 && Math.abs(disY) <= 100) return held || moved ? [] : ['tap']
  if (Math.abs(disX) > Math.abs(disY)) return ['swipe', disX > 0 ? 'swiperight' : 'swipeleft']
  return ['swipe', disY > 0 ? 'swipedown' : 'swipeup']
}
