/* Turns records into markers and lines for the map. This module does not depend on the map library. */
import type { TrackPoint } from '@/core/track'
import type { Line, Marker } from '@/hazard/map/nativeMapTypes'
import type { Row } from '@/platform/types'
import { positionOfRecord } from './layers'

const ICONS = 'hybrid/html/img/map-icons/'

export interface MarkerSpec {
  id: string
  name: unknown
  /** File in the folder of the map icons. */
  icon: string
  corner: number
}
/** Returns a marker for each record that has a position. */
export function createMarkers(rows: readonly Row[], describe: (row: Row, index: number) => MarkerSpec): Marker[] {
  return rows.flatMap((row, index) => {
    const at = positionOfRecord(row)
    if (!at) return []
    const { id, name, icon, corner } = describe(row, index)
    const title = String(name ?? '')
    return {
      id,
      longitude: at[0],
      latitude: at[1],
      iconPath: ICONS + icon,
      width: 20,
      height: 20,
      title,
      callout: { content: title, borderRadius: corner },
    }
  })
}

/**
 * Gives the chosen marker its highlighted icon. Each icon has two files: "..._2" is the normal icon, "..._1" the
 * highlighted icon. Markers that don't change stay the same objects.
 */
export function highlightMarker(markers: Marker[], id: string | undefined): Marker[] {
  return markers.map((marker) => {
    const chosen = String(marker.id) === id
    const plain = marker.iconPath.replace('_1.', '_2.')
    const iconPath = chosen ? plain.replace('_2.', '_1.') : plain
    return iconPath === marker.iconPath ? marker : { ...marker, iconPath }
  })
}

const RED = { color: '#ff0000', width: 4 }

/** Returns a closed line for each ring of a WKT POLYGON or MULTIPOLYGON, whose pairs have the longitude first. */
export function outlinesFromWkt(wkt: string): Line[] {
  return [...wkt.matchAll(/\(([^()]+)\)/g)].map(([, ring]) => {
    const points = ring!.split(',').map((pair) => {
      const [longitude, latitude] = pair.trim().split(/\s+/)
      return { latitude: latitude!, longitude: longitude! }
    })
    return { points: [...points, points[0]!], ...RED }
  })
}

const end = (id: string, title: string, picture: string, at: TrackPoint): Marker => ({
  id,
  title,
  iconPath: `static/img/${picture}.png`,
  width: 20,
  height: 20,
  ...at,
  callout: { content: title, borderRadius: 40 },
})
export const createTrackStartMarker = (at: TrackPoint) => end('start', '轨迹开始', 'LineStart', at)
export const createTrackEndMarker = (at: TrackPoint) => end('end', '轨迹结束', 'LineEnd', at)
export const createTrackLine = (points: TrackPoint[]): Line => ({ points, ...RED })

/** Returns the valid positions of a stored track. The list is empty if the track can't be parsed. */
export function parseTrackPoints(TRAJECTORY: unknown): TrackPoint[] {
  try {
    const points = JSON.parse(String(TRAJECTORY)) as TrackPoint[]
    return points.filter(({ latitude, longitude }) => Number(latitude) && Number(longitude))
  } catch {
    return []
  }
}
