import { LineChart } from 'echarts/charts'
import { DataZoomComponent, GridComponent, LegendComponent, TooltipComponent } from 'echarts/components'
import { init, use } from 'echarts/core'
import { SVGRenderer } from 'echarts/renderers'
import { expect, test } from 'vitest'
import { chartOptions } from '@/hazard/curves/curve'
import { createCrackCurves, createUniqueCrackNames, createCurveOfNewestReadings } from './curves'

const width = (MONITORGUID: string, MONITORTIME: string, MONITORVALUE: unknown) => ({
  MONITORGUID,
  MONITORTIME,
  MONITORVALUE,
})

test('the curve of a crack has a gap at the times at which the crack was not measured', () => {
  const cracks = [
    { GUID: 'a', MONITORPOINTCODE: 'LF01', spot: [width('a', '2024-03-08', 12), width('a', '2024-03-01', 0)] },
    {
      GUID: 'b',
      MONITORPOINTCODE: 'LF02',
      spot: [width('b', '2024-03-08', '6.5'), width('b', '2024-03-08', 9), width('b', '2024-03-05', '')],
    },
  ]
  const { categories, series, limits } = createCrackCurves(cracks)
  expect(categories).toEqual(['2024-03-01', '2024-03-05', '2024-03-08'])
  expect(series.map(({ name, data }) => [name, data])).toEqual([
    ['LF01', [0, null, 12]],
    ['LF02', [null, null, 6.5]],
  ])
  expect(limits).toEqual([0, 15])
  expect(createCrackCurves([])).toMatchObject({ categories: [], series: [] })
})

const cracks = (...places: [code: string, position?: string][]) =>
  places.map(([MONITORPOINTCODE, MONITORTYPE], n) => ({
    ...{ GUID: `${n}`, MONITORPOINTCODE, MONITORTYPE },
    spot: [width(`${n}`, '2024-03-01', n), width(`${n}`, '2024-03-08', n + 1)],
  }))

test('if two cracks have the same code, their names also contain their position or a number', () => {
  const found = cracks(['LF', '后缘'], ['LF01', '后缘'], ['LF', '前缘'], ['LF', '后缘'], ['LF'])
  expect(createUniqueCrackNames(found)).toEqual(['LF 后缘 1', 'LF01', 'LF 前缘', 'LF 后缘 2', 'LF'])
})

test('each curve in a chart has its own colour, even if all curves have the same name', () => {
  use([LineChart, GridComponent, LegendComponent, TooltipComponent, DataZoomComponent, SVGRenderer])
  const chart = init(null, null, { renderer: 'svg', ssr: true, width: 360, height: 300 })
  const curve = createCrackCurves(cracks(...Array.from({ length: 12 }, (): [string] => ['LF'])))
  const series = curve.series.map((line) => ({ ...line, name: 'LF' }))
  chart.setOption({ ...chartOptions({ ...curve, series }), animation: false })
  const drawn = chart.renderToSVGString().matchAll(/stroke="([^"]+)"[^>]* stroke-linejoin="bevel"/g)
  chart.dispose()
  expect([...drawn].map(([, colour]) => colour)).toEqual(series.map(({ color }) => color))
  expect(new Set(series.map(({ color }) => color)).size).toBe(12)
})

const readings = Array.from({ length: 10 }, (_, n) => ({
  monitordata: String(n),
  monitortime: `2024-05-${String(n + 1).padStart(2, '0')} 08:00:00`,
}))
test.each([
  ['the oldest reading first', readings],
  ['the newest reading first', readings.toReversed()],
  ['a late reading last', [...readings.slice(0, 4), ...readings.slice(5), readings[4]!]],
])('the curve of a device ends with its newest eight readings if the server sends %s', (_, rows) => {
  const { categories, series } = createCurveOfNewestReadings(rows)
  expect(series[0]!.data).toEqual([2, 3, 4, 5, 6, 7, 8, 9])
  expect(categories).toEqual(['05/03', '05/04', '05/05', '05/06', '05/07', '05/08', '05/09', '05/10'])
})
