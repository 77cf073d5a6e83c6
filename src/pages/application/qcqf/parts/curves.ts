/* Widths of cracks over time. */
import type { Row } from '@/platform/types'
import { boundsOf, reading, type Curve } from '@/hazard/curves/curve'

export interface Crack extends Row {
  GUID: string
  MONITORPOINTCODE: string
  /** Its widths. */
  spot: Row[]
}
const COLOURS = ['#1890FF', '#FF7E01', '#1DBFA5', '#8E5BD9', '#D93A3A', '#B58900', '#5470C6', '#3BA272']

/** All times that any of them was measured at; elsewhere a crack has a gap. */
export function crackCurves(cracks: Crack[]): Curve {
  const categories = [...new Set(cracks.flatMap(({ spot }) => spot.map((row) => String(row.MONITORTIME))))].sort()
  const place = new Map(categories.map((time, at) => [time, at]))
  const series = cracks.map(({ GUID, MONITORPOINTCODE, spot }, n) => {
    const data: (number | null)[] = categories.map(() => null)
    // Of two widths at one time the first counts.
    for (const row of [...spot].reverse())
      if (row.MONITORGUID === GUID) data[place.get(String(row.MONITORTIME))!] = reading(row.MONITORVALUE)
    return { name: MONITORPOINTCODE, color: COLOURS[n % COLOURS.length]!, data }
  })
  const [, most = 1] = boundsOf(series) ?? []
  return { categories, series, bounds: [0, Math.max(5, Math.ceil(most / 5) * 5)] }
}

/** The last readings of a device, in the order in which they are drawn. */
export function deviceCurve(rows: Row[]): Curve {
  const taken = [...rows].reverse().slice(0, 8)
  const series = [{ name: '水平位移', color: '#FF7E01', data: taken.map(({ monitordata }) => reading(monitordata)) }]
  const label = ({ monitortime }: Row) =>
    String(monitortime ?? '')
      .slice(5, 10)
      .replace('-', '/')
  return { categories: taken.map(label), series, bounds: boundsOf(series) }
}
