import { expect, it } from 'vitest'
import { axisLimitsOf, chartOptions, latestRainCurve, rainCurve, sensorCurve } from './curve'

const hour = (n: number) => `2024-05-01 ${String(n).padStart(2, '0')}:00:00`
const shown = (type: string, list: object[]) => {
  const { categories, series, limits } = sensorCurve(type, list, '其他')
  return {
    times: categories.map((c) => c.slice(11)),
    bounds: limits,
    ...Object.fromEntries(series.map((s) => [s.name, s.data])),
  }
}

it('a sensor curve shows 0 as a value and an empty text as a gap', () => {
  const list = [
    { time: hour(1), value: 0 },
    { time: hour(2), value: '' },
    { value: 9 },
    { time: hour(3), value: '2.5' },
  ]
  expect(shown('05', list)).toEqual({
    times: ['01:00', '02:00', '03:00'],
    '表面位移(mm)': [0, null, 2.5],
    bounds: [0, 2.5],
  })
})

it('if a sensor sent no readings for some hours, its curve leaves these hours out and shows no gap', () => {
  const list = [1, 2, 3, 12, 13].map((n) => ({ time: hour(n), value: n }))
  expect(shown('23', list)).toMatchObject({
    times: ['01:00', '02:00', '03:00', '12:00', '13:00'],
    其他: [1, 2, 3, 12, 13],
  })
})

it('the type of a sensor decides which fields of its readings the curve shows', () => {
  const moved = [1, 2].map((n) => ({ time: hour(n), X: n, Y: n * 10, Z: '', value: 99 }))
  expect(shown('07', moved)).toEqual({ times: ['01:00', '02:00'], X: [1, 2], Y: [10, 20], bounds: [1, 20] })
  const shaken = [
    { time: hour(1), max: 3, value: 1 },
    { time: hour(2), max: '', value: 2 },
  ]
  expect(shown('30', shaken)).toMatchObject({ '加速度(mg)': [3, 2] })
  expect(shown('05', [])).toEqual({ times: [], bounds: undefined })
})

it('if all values of a curve are equal, its value axis still has two different limits', () => {
  const flat = (value: number) => axisLimitsOf([{ name: '', color: '', data: [value, null, value] }])
  expect([flat(0), flat(-5)]).toEqual([
    [0, 1],
    [-6, -4],
  ])
})

it('the curve of a rain station shows the latest eight values, labelled with month and day', () => {
  const day = (n: number) => ({ RAINFALLVALUE: n, COLLECTIONTIME: n === 5 ? '' : `2024-08-${n + 10} 08:00:00` })
  const { categories, series } = latestRainCurve([1, 2, 3, 4, 5, 6, 7, 8, 9, 10].map(day))
  expect(categories).toEqual(['08/13', '08/14', '', '08/16', '08/17', '08/18', '08/19', '08/20'])
  expect(series[0]!.data).toEqual([3, 4, 5, 6, 7, 8, 9, 10])
})

it('if a curve has more than 100 values, the user can scroll it', () => {
  const days = (count: number) => chartOptions(rainCurve(Array.from({ length: count }, () => ({ Value: 1, Total: 1 }))))
  expect(days(100)).toMatchObject({ dataZoom: [], yAxis: { min: undefined, max: undefined } })
  expect(days(101).dataZoom).toMatchObject([{ start: 0, end: 50 }, { type: 'slider' }])
})

it('a curve that shows only a few values at first begins with the newest ones', () => {
  const curve = rainCurve(Array.from({ length: 50 }, () => ({ Value: 1, Total: 1 })))
  expect(chartOptions(curve, { inView: 3 }).dataZoom).toMatchObject([{ startValue: 47, endValue: 49 }, {}])
})

it('a year of readings has limits, and dots only where a value would be invisible without one', () => {
  const data = Array.from({ length: 200_000 }, (_, n) => (n === 1 || n === 3 ? null : n))
  const series = [{ name: '', color: '', data }]
  const limits = axisLimitsOf(series)
  expect(limits).toEqual([0, 199_999])
  const { series: drawn } = chartOptions({ categories: data.map(String), series, limits }) as {
    series: { symbol: string; data: unknown[] }[]
  }
  expect(drawn[0]).toMatchObject({ symbol: 'none' })
  expect(drawn[0]!.data.slice(0, 6)).toEqual([
    { value: 0, symbol: 'emptyCircle' },
    null,
    { value: 2, symbol: 'emptyCircle' },
    null,
    4,
    5,
  ])
})
