/* Curves of crack widths and device readings over time. */
import type { Row } from '@/platform/types'
import { axisLimitsOf, firstNonEmptyAsNumber, type Curve } from '@/hazard/curves/curve'

export interface MeasuredCrack extends Row {
  GUID: string
  MONITORPOINTCODE: string
  /** Position of the crack on the slope. */
  MONITORTYPE?: string
  /** Measured widths. */
  spot: Row[]
}
const COLOURS = ['#1890FF', '#FF7E01', '#1DBFA5', '#8E5BD9', '#D93A3A', '#B58900', '#5470C6', '#3BA272']
const colourOf = (n: number) => COLOURS[n] ?? `hsl(${Math.round(n * 137.5) % 360}, 65%, 40%)`

/**
 * Returns a unique name for each crack: its code, with the position or a number added where the names would be the
 * same.
 */
export function createUniqueCrackNames(cracks: MeasuredCrack[]): string[] {
  const distinguish = (names: string[], more: (crack: MeasuredCrack, before: number) => unknown) =>
    names.map((name, n) => {
      const before = names.slice(0, n).filter((other) => other === name).length
      const shared = before || names.includes(name, n + 1)
      return shared ? `${name} ${more(cracks[n]!, before) ?? ''}`.trim() : name
    })
  const codes = cracks.map(({ MONITORPOINTCODE }) => MONITORPOINTCODE ?? '')
  return distinguish(
    distinguish(codes, ({ MONITORTYPE }) => MONITORTYPE),
    (_, before) => before + 1,
  )
}

/**
 * Returns a curve for each crack, over all times at which any crack was measured. The curve of a crack has a gap at the
 * times at which this crack was not measured.
 */
export function createCrackCurves(cracks: MeasuredCrack[]): Curve {
  const categories = [...new Set(cracks.flatMap(({ spot }) => spot.map((row) => String(row.MONITORTIME))))].sort()
  const indexOf = new Map(categories.map((time, at) => [time, at]))
  const names = createUniqueCrackNames(cracks)
  const series = cracks.map(({ GUID, spot }, n) => {
    const data: (number | null)[] = categories.map(() => null)
    // If a crack has two widths for the same time, use the first of them in the list.
    for (const row of [...spot].reverse())
      if (row.MONITORGUID === GUID)
        data[indexOf.get(String(row.MONITORTIME))!] = firstNonEmptyAsNumber(row.MONITORVALUE)
    return { name: names[n]!, color: colourOf(n), data }
  })
  const [, most = 1] = axisLimitsOf(series) ?? []
  return { categories, series, limits: [0, Math.max(5, Math.ceil(most / 5) * 5)] }
}

/**
 * Returns the curve of the newest eight readings of a device, from the oldest to the newest. Servers send the readings
 * in either order.
 */
export function createCurveOfNewestReadings(rows: Row[]): Curve {
  const timeOf = ({ monitortime }: Row) => String(monitortime ?? '')
  const newest = [...rows].sort((a, b) => timeOf(a).localeCompare(timeOf(b))).slice(-8)
  const series = [
    { name: '水平位移', color: '#FF7E01', data: newest.map(({ monitordata }) => firstNonEmptyAsNumber(monitordata)) },
  ]
  const label = (row: Row) => timeOf(row).slice(5, 10).replace('-', '/')
  return { categories: newest.map(label), series, limits: axisLimitsOf(series) }
}
