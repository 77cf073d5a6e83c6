import { expect, test } from 'vitest'
import type { Row } from '@/platform/types'
import { merge, mergeForSave } from '@/record/merge'
import { PLACE_FIELD_GROUPS, fieldsForNewUnifiedCode, fieldsForNewTown, setUnifiedCode } from './placeFields'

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

test('a new code sets the region and the address of a new point', () => {
  expect(fieldsForNewUnifiedCode({}, code)).toEqual({
    ...fields,
    DISTRICTCODE: '510181',
    LOCATION: '四川省成都市都江堰市',
    TOWN: '',
    TOWNNAME: '',
  })
})

test.each([
  [
    'another county clears the town and the rest of the address',
    '510182',
    '四川省成都市彭州市龙门山镇',
    '四川省成都市都江堰市',
    '',
  ],
  [
    'the same county keeps the rest of the address',
    '510181',
    '四川省成都市都江堰市龙池镇三组',
    '四川省成都市都江堰市龙池镇三组',
    undefined,
  ],
  [
    'the region is added before an address that does not contain it',
    '510181',
    '三组屋后',
    '四川省成都市都江堰市三组屋后',
    undefined,
  ],
  ['an address that was typed before the first code is kept', '', '三组屋后', '四川省成都市都江堰市三组屋后', ''],
])('after a new unified code, %s', (_, COUNTYCODE, LOCATION, place, town) => {
  const changed = fieldsForNewUnifiedCode({ COUNTYCODE, LOCATION, TOWNNAME: '龙池镇' }, code)
  expect([changed.LOCATION, changed.TOWNNAME]).toEqual([place, town])
})

test('the address of a point in a city without counties names the city once, also after another code', () => {
  const city = { PROVINCENAME: '广东省', CITY: '441900', CITYNAME: '东莞市', COUNTY: '441900', COUNTYNAME: '东莞市' }
  const record = fieldsForNewUnifiedCode({}, city)
  expect(record.LOCATION).toBe('广东省东莞市')
  const { LOCATION } = fieldsForNewUnifiedCode({ ...record, LOCATION: '广东省东莞市石碣镇' }, city)
  expect(LOCATION).toBe('广东省东莞市石碣镇')
  // The server may leave out the county. Another code of the same city then still keeps the town.
  expect(fieldsForNewUnifiedCode({ CITY: '441900', COUNTY: '', TOWN: '441900101' }, city)).not.toHaveProperty('TOWN')
  expect(fieldsForNewUnifiedCode({ CITY: '442000', COUNTY: '', TOWN: '442000101' }, city).TOWN).toBe('')
})

test('if a point has its code but no county yet, choosing the same code again keeps the typed address', () => {
  const { UNIFIEDCODE } = fields
  const record: Row = { UNIFIEDCODE, COUNTY: '', LOCATION: '三组屋后' }
  const undoInput = () => void (record.LOCATION = '')
  setUnifiedCode({ record, opened: { value: { record: { UNIFIEDCODE } } }, undoInput } as never, code)
  expect(record.LOCATION).toBe('四川省成都市都江堰市三组屋后')
})

test('a point without a county gets its town back with its own code, after the user has chosen a code of another city', () => {
  const record: Row = { UNIFIEDCODE: '441900010001', CITY: '441900', COUNTY: '', TOWN: '441900101' }
  const opened = { ...record }
  const undoInput = (accepts: (field: string) => boolean) => {
    for (const field of Object.keys(opened).filter(accepts)) record[field] = opened[field]
  }
  const form = { record, opened: { value: { record: opened } }, undoInput } as never
  setUnifiedCode(form, code)
  expect(record.TOWN).toBe('')
  setUnifiedCode(form, { UNIFIEDCODE: opened.UNIFIEDCODE, CITY: '441900', COUNTY: '441900' })
  expect(record.TOWN).toBe('441900101')
})

test.each([
  ['四川省都江堰市', '', '四川省都江堰市龙池镇'],
  ['四川省都江堰市灌口街道', '灌口街道', '四川省都江堰市龙池镇'],
  ['四川省都江堰市灌口街道三组', '灌口街道', '四川省都江堰市龙池镇三组'],
  ['灌口街道三组，灌口街道小学后', '灌口街道', '龙池镇三组，灌口街道小学后'],
  ['四川省都江堰市三组', '都江堰', '四川省都江堰市三组龙池镇'],
  [null, null, '龙池镇'],
  // The address already contains the new town, because the user has typed it.
  ['四川省都江堰市龙池镇南岳村', '', '四川省都江堰市龙池镇南岳村'],
  ['四川省都江堰市龙池镇南岳村', '灌口街道', '四川省都江堰市龙池镇南岳村'],
  ['四川省都江堰市龙池镇南岳村', '龙池', '四川省都江堰市龙池镇南岳村'],
  ['四川省都江堰市龙池镇（原灌口街道）', '灌口街道', '四川省都江堰市龙池镇（原灌口街道）'],
  // The address contains the name of the new town only within a longer name, or after the previous town. Then the new
  // name still replaces the name of the previous town.
  ['四川省都江堰市龙池镇区南岳村', '龙池镇区', '四川省都江堰市龙池镇南岳村'],
  ['四川省都江堰市灌口街道，往龙池镇方向', '灌口街道', '四川省都江堰市龙池镇，往龙池镇方向'],
  // The name of the county also contains the name of the previous town, and must stay unchanged.
  ['四川省都江堰市江', '江', '四川省都江堰市龙池镇'],
])(
  'if the user changes the town, the address contains the new town (before: address %j, town %j)',
  (LOCATION, TOWNNAME, place) =>
    expect(fieldsForNewTown({ COUNTYNAME: '都江堰市', LOCATION, TOWNNAME }, { key: '1', value: '龙池镇' })).toEqual({
      TOWN: '1',
      TOWNNAME: '龙池镇',
      LOCATION: place,
    }),
)

test('if one user changes the county and another user the town, the code, region and address come from the same user', () => {
  const together = { always: PLACE_FIELD_GROUPS }
  const baseVersion: Row = {
    ...fieldsForNewUnifiedCode({}, code),
    TOWN: '1',
    TOWNNAME: '奎光塔街道',
    LOCATION: '四川省成都市都江堰市奎光塔街道',
  }
  const next = { ...fields, UNIFIEDCODE: '510182010007', COUNTY: '510182', COUNTYNAME: '彭州市' }
  const moved = { ...baseVersion, ...fieldsForNewUnifiedCode(baseVersion, next) }
  const inTown = { ...baseVersion, ...fieldsForNewTown(baseVersion, { key: '2', value: '灌口街道' }) }
  expect(mergeForSave(inTown, baseVersion, moved, together)).toEqual(inTown)
  expect(mergeForSave(moved, baseVersion, inTown, together)).toEqual(moved)
  expect(merge(inTown, baseVersion, moved, together).clashes).toEqual([
    expect.arrayContaining(['UNIFIEDCODE', 'LOCATION']),
  ])

  // Two changes within the same county are both kept.
  const recoded = { ...baseVersion, UNIFIEDCODE: '510181010010' }
  expect(mergeForSave(inTown, baseVersion, recoded, together)).toEqual({ ...inTown, UNIFIEDCODE: '510181010010' })
})
