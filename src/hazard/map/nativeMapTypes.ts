/* Types of the objects that pages show on a `NativeMap`. */
export type { MapCentre as Centre, Circle, Line, Marker, MapPosition as Place } from '@/map/native/nativeMap'
