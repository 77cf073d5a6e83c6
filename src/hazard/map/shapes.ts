/* What pages put on a NativeMap. */
export type { Centre, Circle, Line, Marker, Place } from '@/map/native/nativeMap'
