/* Types of what pages show on a `NativeMap`. */
export type { Centre, Circle, Line, Marker, Place } from '@/map/native/nativeMap'
