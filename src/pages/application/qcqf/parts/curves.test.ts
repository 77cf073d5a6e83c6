import { expect, test } from 'vitest'
import { crackCurves, deviceCurve } from './curves'

const width = (MONITORGUID: string, MONITORTIME: string, MONITORVALUE: unknown) => ({
  MONITORGUID,
  MONITORTIME,
  MONITORVALUE,
})

test('cracks share their times; where one was not measured it has a gap, not 0', () => {
  const cracks = [
    { GUID: 'a', MONITORPOINTCODE: 'LF01', spot: [width('a', '2024-03-08', 12), width('a', '2024-03-01', 0)] },
    {
      GUID: 'b',
      MONITORPOINTCODE: 'LF02',
      spot: [width('b', '2024-03-08', '6.5'), width('b', '2024-03-08', 9), width('b', '2024-03-05', '')],
    },
  ]
  const { categories, series, bounds } = crackCurves(cracks)
  expect(categories).toEqual(['2024-03-01', '2024-03-05', '2024-03-08'])
  expect(series.map(({ name, data }) => [name, data])).toEqual([
    ['LF01', [0, null, 12]],
    ['LF02', [null, null, 6.5]],
  ])
  expect(bounds).toEqual([0, 15])
  expect(crackCurves([])).toMatchObject({ categories: [], series: [] })
})

test('a device shows eight readings from the end of the list backwards', () => {
  const rows = Array.from({ length: 10 }, (_, n) => ({
    monitordata: String(n),
    monitortime: n === 9 ? '' : `2024-05-0${n + 1} 08:00:00`,
  }))
  const { categories, series } = deviceCurve(rows)
  expect(categories).toEqual(['', '05/09', '05/08', '05/07', '05/06', '05/05', '05/04', '05/03'])
  expect(series[0]!.data).toEqual([9, 8, 7, 6, 5, 4, 3, 2])
})
