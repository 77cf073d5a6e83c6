/* Computes where the list sheet stops after a drag, and which gestures a touch was. */

/** Distances from the top of the window to the sheet's top edge: at full height, half open, and as a handle. */
export interface Stops {
  h1: number
  h2: number
  h3: number
}
/** Height of the handle that stays visible. */
export const HANDLE_HEIGHT = 41

export const stopsOf = (windowHeight: number, h1 = 80): Stops => ({
  h1,
  h2: Math.trunc(windowHeight * 0.6),
  h3: windowHeight - HANDLE_HEIGHT,
})

export interface SheetStop {
  top: number
  /** Whether the header shows; absent: unchanged. */
  expanded?: boolean
}

const SHORT_DRAG = 40

/** `eventY`: the sheet's top edge when the touch began; `cha`: how far the finger moved, negative upwards. */
export function stopAfterDrag(eventY: number, cha: number, { h1, h2, h3 }: Stops): SheetStop {
  if (Math.abs(cha) <= SHORT_DRAG) return { top: eventY }
  if (cha < 0) {
    if (eventY === h3) return { top: -cha > h3 - h2 ? h1 : h2, expanded: true }
    return { top: eventY === h2 ? h1 : Math.max(h1, eventY + cha), expanded: true }
  }
  return eventY === h1 && cha <= h2 ? { top: h2, expanded: true } : { top: h3, expanded: false }
}

/** The sheet's top edge during a drag: `asked`, unless that is beyond its highest or lowest stop. */
export const topWhileDragging = (top: number, asked: number, { h1, h3 }: Stops) =>
  asked >= h1 && asked <= h3 ? asked : top

/** The sheet's top edge after the window changed its size: the sheet keeps its stop. */
export function stopAfterResize(top: number, before: Stops, after: Stops): number {
  const stop = (['h1', 'h2', 'h3'] as const).find((name) => before[name] === top)
  return stop ? after[stop] : Math.min(Math.max(top, after.h1), after.h3)
}

export type Gesture = 'tap' | 'longtap' | 'swipe' | 'swipeleft' | 'swiperight' | 'swipeup' | 'swipedown'

/** A tap may move further along the finger's own direction (up and down) than sideways. */
export function gesturesOf(disX: number, disY: number, held: boolean, moved: boolean): Gesture[] {
  if (Math.abs(disX) <= 10 && Math.abs(disY) <= 100) return held || moved ? [] : ['tap']
  if (Math.abs(disX) > Math.abs(disY)) return ['swipe', disX > 0 ? 'swiperight' : 'swipeleft']
  return ['swipe', disY > 0 ? 'swipedown' : 'swipeup']
}
