/*
 * Runs the display text helpers, and a few shared helpers from `./common`, on fixed inputs and
 * compares the exact results.
 */
import { expect, it } from 'vitest'
import { $BasicinfoDTO, NewGuid, gcj02towgs84, getLocaleDatetime } from './common'
import { XZJB, XZQHTitle, setTransform, valueToText, wordLimitTo } from './texts'

it('the title of the region picker names the level of the regions, such as "省" for provinces', () => {
  // Level 5 has no entry in the list of levels, so it gives undefined.
  expect([0, 1, 2, 3, 5].map(XZQHTitle)).toEqual(['请选择省', '请选择地/市', '请选择区/县', '请选择街/镇', undefined])
  // The call with level 5 returned before it could set XZJB, so the value from level 3 remains.
  expect(XZJB).toBe('镇')
})

it('a text is shortened only if it is longer than the limit', () => {
  // The limit of 4 keeps 3 characters and adds three dots, so the result is longer than the limit.
  expect(wordLimitTo('abcdef', 4)).toBe('abc...')
  expect(wordLimitTo('abcdef', 6)).toBe('abcdef')
})

it('codes in a record are replaced by their texts from a dictionary', () => {
  const kinds = [
    { value: 2, text: '滑坡' },
    { value: '3', text: '崩塌' },
  ]
  // In a list, the unknown code 9 becomes an empty text, which leaves the comma at the end.
  expect(valueToText([2, 9], { kinds }, 'kinds')).toBe('滑坡, ')
  expect(valueToText('2', { kinds }, 'kinds')).toBeUndefined()
  expect(valueToText(2, undefined, 'kinds')).toBe('没有字典')
  const record = { kind: '3,9', empty: '', other: 'x' }
  const translations = ['kind', 'empty', 'other'].map((paramName) => ({
    paramName,
    dicName: paramName === 'other' ? 'none' : 'kinds',
  }))
  // Here codes are compared as text, and a missing dictionary leaves 'x' unchanged.
  expect(setTransform(record, translations, { kinds })).toEqual({ kind: '崩塌,9', empty: undefined, other: 'x' })
})

it('a time as text has two digits for the month, day, hour, minute and second', () => {
  expect(getLocaleDatetime(new Date(2024, 2, 2, 9, 5, 7))).toBe('2024-03-02 09:05:07')
  expect(NewGuid()).toMatch(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/)
  expect(Object.keys($BasicinfoDTO())).toHaveLength(39)
})

it('a position in the Chinese datum GCJ-02 is converted to WGS-84', () => {
  const [longitude, latitude] = gcj02towgs84([114.31, 30.59])
  // For this place the WGS-84 position is about half a kilometre north-west of the GCJ-02 position.
  expect((114.31 - longitude) * 1e4).toBeCloseTo(54, -1)
  // Precision -1 accepts a difference below 5, here 0.0005 degrees.
  expect((30.59 - latitude) * 1e4).toBeCloseTo(-22, -1)
})
