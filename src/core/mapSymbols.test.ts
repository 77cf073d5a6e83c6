import { expect, it } from 'vitest'
import {
  caseIcon,
  splitRegionCode,
  readNonZeroPosition,
  hazardMarkerIcon,
  warnLevelColour,
  warnLevelName,
} from './mapSymbols'

it.each([
  ['510181', '510000', '510100', '510181'],
  ['510100', '510000', '510100', ''],
  ['510000', '510000', '', ''],
  ['000000', '', '', ''],
  ['0', '', '', ''],
  [undefined, '', '', ''],
])('region code %s is split into its province, city and county', (code, province, city, county) =>
  expect(splitRegionCode(code)).toEqual({ province, city, county }),
)

it.each([
  ['103.5', ' 31.2 ', [103.5, 31.2]],
  [103.5, 31, [103.5, 31]],
  ['', '', undefined],
  [103, null, undefined],
  [0, 0, undefined],
  ['abc', 31, undefined],
  ['103°30′', '北纬31度15分0秒', [103.5, 31.25]],
  ['31.06', '103.62', undefined],
])('the longitude "%s" and the latitude "%s" are read as the position %j', (longitude, latitude, at) =>
  expect(readNonZeroPosition(longitude, latitude)).toEqual(at),
)

it('a case gets its icon and a warning its level, whether the server sends the code as text or as a number', () => {
  expect(['A', '1', 'B', 2, undefined].map(caseIcon)).toEqual([
    'dt_zaiqing_2.png',
    'dt_zaiqing_2.png',
    'dt_xianqing_2.png',
    'dt_xianqing_2.png',
    'dt_zaiqing_2.png',
  ])
  expect(['滑坡', '滑坡隐患', '火灾', null].map(hazardMarkerIcon)).toEqual([
    'landslide16_2.png',
    'landslide16_1.png',
    undefined,
    undefined,
  ])
  expect([1, '4', null, ''].map(warnLevelName)).toEqual(['红色预警', '蓝色预警', '无预警', '无预警'])
  expect(warnLevelColour(2)).toBe('#FF9933')
})
