import { expect, test } from 'vitest'
import type { Row } from '@/platform/types'
import { merge, overTheirs } from '@/record/merge'
import { PLACES, withCode, withTown } from './place'

const fields = {
  UNIFIEDCODE: '510181010009',
  PROVINCE: '510000',
  CITY: '510100',
  COUNTY: '510181',
  PROVINCENAME: '四川省',
  CITYNAME: '成都市',
  COUNTYNAME: '都江堰市',
}
const code = { ...fields, town: [] }

test('a new point gets code, region and place', () => {
  expect(withCode({}, code)).toEqual({
    ...fields,
    DISTRICTCODE: '510181',
    LOCATION: '四川省成都市都江堰市',
    TOWN: '',
    TOWNNAME: '',
  })
})

test.each([
  ['another county takes town and place with it', '510182', '四川省成都市彭州市龙门山镇', '四川省成都市都江堰市', ''],
  [
    'the same county keeps what was written behind it',
    '510181',
    '四川省成都市都江堰市龙池镇三组',
    '四川省成都市都江堰市龙池镇三组',
    undefined,
  ],
  [
    'the region goes before a place that never named it',
    '510181',
    '三组屋后',
    '四川省成都市都江堰市三组屋后',
    undefined,
  ],
  ['so it does when the place was typed before the code', '', '三组屋后', '四川省成都市都江堰市三组屋后', ''],
])('%s', (_, COUNTYCODE, LOCATION, place, town) => {
  const changed = withCode({ COUNTYCODE, LOCATION, TOWNNAME: '龙池镇' }, code)
  expect([changed.LOCATION, changed.TOWNNAME]).toEqual([place, town])
})

test.each([
  ['四川省都江堰市', '', '四川省都江堰市龙池镇'],
  ['四川省都江堰市灌口街道', '灌口街道', '四川省都江堰市龙池镇'],
  ['四川省都江堰市灌口街道三组', '灌口街道', '四川省都江堰市龙池镇三组'],
  ['灌口街道三组，灌口街道小学后', '灌口街道', '龙池镇三组，灌口街道小学后'],
  ['四川省都江堰市三组', '都江堰', '四川省都江堰市三组龙池镇'],
  [null, null, '龙池镇'],
  // It names the town already: written on the hill, or corrected by hand.
  ['四川省都江堰市龙池镇南岳村', '', '四川省都江堰市龙池镇南岳村'],
  ['四川省都江堰市龙池镇南岳村', '灌口街道', '四川省都江堰市龙池镇南岳村'],
  ['四川省都江堰市龙池镇南岳村', '龙池', '四川省都江堰市龙池镇南岳村'],
  ['四川省都江堰市龙池镇（原灌口街道）', '灌口街道', '四川省都江堰市龙池镇（原灌口街道）'],
  // Another one that begins alike, or lies behind, does not count.
  ['四川省都江堰市龙池镇区南岳村', '龙池镇区', '四川省都江堰市龙池镇南岳村'],
  ['四川省都江堰市灌口街道，往龙池镇方向', '灌口街道', '四川省都江堰市龙池镇，往龙池镇方向'],
  ['四川省都江堰市江', '江', '四川省都江堰市龙池镇'],
])('a town after %j, where %j was chosen before', (LOCATION, TOWNNAME, place) =>
  expect(withTown({ COUNTYNAME: '都江堰市', LOCATION, TOWNNAME }, { key: '1', value: '龙池镇' })).toEqual({
    TOWN: '1',
    TOWNNAME: '龙池镇',
    LOCATION: place,
  }),
)

test('code, region and place are those of one county, whoever chose them', () => {
  const together = { always: PLACES }
  const came: Row = {
    ...withCode({}, code),
    TOWN: '1',
    TOWNNAME: '奎光塔街道',
    LOCATION: '四川省成都市都江堰市奎光塔街道',
  }
  const next = { ...fields, UNIFIEDCODE: '510182010007', COUNTY: '510182', COUNTYNAME: '彭州市' }
  const moved = { ...came, ...withCode(came, next) }
  const inTown = { ...came, ...withTown(came, { key: '2', value: '灌口街道' }) }
  expect(overTheirs(inTown, came, moved, together)).toEqual(inTown)
  expect(overTheirs(moved, came, inTown, together)).toEqual(moved)
  expect(merge(inTown, came, moved, together).clashes).toEqual([expect.arrayContaining(['UNIFIEDCODE', 'LOCATION'])])

  // Within one county each keeps his own.
  const recoded = { ...came, UNIFIEDCODE: '510181010010' }
  expect(overTheirs(inTown, came, recoded, together)).toEqual({ ...inTown, UNIFIEDCODE: '510181010010' })
})
