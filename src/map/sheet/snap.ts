/* Where the list sheet comes to rest, and what a touch was. */

/** Distances of the sheet's top edge from the window's top: covering, half, handle only. */
export interface Stops {
  h1: number
  h2: number
  h3: number
}
/** Height of the handle that stays in sight. */
export const HANDLE = 41

export const stopsOf = (windowHeight: number, h1 = 80): Stops => ({
  h1,
  h2: Math.trunc(windowHeight * 0.6),
  h3: windowHeight - HANDLE,
})

export interface Rest {
  top: number
  /** Whether the header shows; absent: as before. */
  expanded?: boolean
}

const SHORT = 40

/** `eventY`: the sheet's top when the finger came down; `cha`: how far it moved, upwards negative. */
export function snap(eventY: number, cha: number, { h1, h2, h3 }: Stops): Rest {
  if (Math.abs(cha) <= SHORT) return { top: eventY }
  if (cha < 0) {
    if (eventY === h3) return { top: -cha > h3 - h2 ? h1 : h2, expanded: true }
    return { top: eventY === h2 ? h1 : Math.max(h1, eventY + cha), expanded: true }
  }
  return eventY === h1 && cha <= h2 ? { top: h2, expanded: true } : { top: h3, expanded: false }
}

/** Where the finger asks the sheet to be; outside its stops it stays. */
export const dragged = (top: number, asked: number, { h1, h3 }: Stops) => (asked >= h1 && asked <= h3 ? asked : top)

/** The window turned or changed its size: the sheet keeps its stop. */
export function restAgain(top: number, before: Stops, after: Stops): number {
  const stop = (['h1', 'h2', 'h3'] as const).find((name) => before[name] === top)
  return stop ? after[stop] : Math.min(Math.max(top, after.h1), after.h3)
}

export type Gesture = 'tap' | 'longtap' | 'swipe' | 'swipeleft' | 'swiperight' | 'swipeup' | 'swipedown'

/** A finger slips sideways less than it slips along. */
export function gesturesOf(disX: number, disY: number, held: boolean, moved: boolean): Gesture[] {
  if (Math.abs(disX) <= 10 && Math.abs(disY) <= 100) return held || moved ? [] : ['tap']
  if (Math.abs(disX) > Math.abs(disY)) return ['swipe', disX > 0 ? 'swiperight' : 'swipeleft']
  return ['swipe', disY > 0 ? 'swipedown' : 'swipeup']
}
