/* The layers on which the ranges of a hazard point are drawn, and what their map and the page around it agree on. */
import type { Row } from '@/platform/types'

export interface RangeLayer {
  SPATIALNAME: string
  LAYERID: string
  colour: string
}
/** In the order of the legend; the first is shown at the start. */
export const rangeLayers: RangeLayer[] = [
  { SPATIALNAME: '灾害体范围', LAYERID: '1bdad8b0-a2d8-46f7-afb8-1c732f91194c', colour: 'rgba(255,0,0,0.8)' },
  { SPATIALNAME: '威胁范围', LAYERID: '24579016-d177-4429-b63d-97b10365a13b', colour: 'rgba(255,193,0,0.8)' },
  { SPATIALNAME: '撤离路线', LAYERID: '3317e6e3-1cee-4ced-b32a-0250911db3e7', colour: 'rgba(255,255,0,0.8)' },
]

/** What the page around the map of ranges does for it; the map finds it as `host` in the options of its web-view. */
export interface RangeHost {
  isOffline(): boolean
  /** Whether this person has drawn on the layer without a network, and has not uploaded it. */
  isWaiting(layer: RangeLayer): Promise<boolean>
  /** Asks the person whether to go on without the network that is gone; true: from here on the phone is the place. */
  goOnOffline(): Promise<boolean>
  /** Puts ranges that were read from the server onto the phone, as a download would. false: it did not work. */
  takeAlong(ranges: Row[]): Promise<boolean>
  /** Tells what the server has of a layer by now: the phone's copy follows. */
  renew(ranges: Row[]): Promise<void>
}

/** What the map does for that page, which finds it as `drawing` in the options of the web-view. */
export interface RangeDrawing {
  /** Asks about what is not saved. false: the person goes on drawing; otherwise what gives it up. */
  leave(): Promise<false | (() => Promise<void>)>
}
