/* Types of the objects that pages show on a `NativeMap`. */
export type { MapCentre, Circle, Line, Marker, MapPosition } from '@/map/native/nativeMap'
