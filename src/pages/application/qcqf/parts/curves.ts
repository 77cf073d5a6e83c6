/* Widths of cracks over time. */
import type { Row } from '@/platform/types'
import { boundsOf, reading, type Curve } from '@/hazard/curves/curve'

export interface Crack extends Row {
  GUID: string
  MONITORPOINTCODE: string
  /** Where it lies. */
  MONITORTYPE?: string
  /** Its widths. */
  spot: Row[]
}
const COLOURS = ['#1890FF', '#FF7E01', '#1DBFA5', '#8E5BD9', '#D93A3A', '#B58900', '#5470C6', '#3BA272']
const colourOf = (n: number) => COLOURS[n] ?? `hsl(${Math.round(n * 137.5) % 360}, 65%, 40%)`

/** Cracks go by their codes; where these are the same the position tells them apart, and then a number. */
export function crackNames(cracks: Crack[]): string[] {
  const told = (names: string[], more: (crack: Crack, before: number) => unknown) =>
    names.map((name, n) => {
      const before = names.slice(0, n).filter((other) => other === name).length
      const shared = before || names.includes(name, n + 1)
      return shared ? `${name} ${more(cracks[n]!, before) ?? ''}`.trim() : name
    })
  const codes = cracks.map(({ MONITORPOINTCODE }) => MONITORPOINTCODE ?? '')
  return told(
    told(codes, ({ MONITORTYPE }) => MONITORTYPE),
    (_, before) => before + 1,
  )
}

/** All times that any of them was measured at; elsewhere a crack has a gap. */
export function crackCurves(cracks: Crack[]): Curve {
  const categories = [...new Set(cracks.flatMap(({ spot }) => spot.map((row) => String(row.MONITORTIME))))].sort()
  const place = new Map(categories.map((time, at) => [time, at]))
  const names = crackNames(cracks)
  const series = cracks.map(({ GUID, spot }, n) => {
    const data: (number | null)[] = categories.map(() => null)
    // Of two widths at one time the first counts.
    for (const row of [...spot].reverse())
      if (row.MONITORGUID === GUID) data[place.get(String(row.MONITORTIME))!] = reading(row.MONITORVALUE)
    return { name: names[n]!, color: colourOf(n), data }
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
