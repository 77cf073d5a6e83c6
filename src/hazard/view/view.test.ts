/*
 * Checks how codes and values of a record turn into text, when a dependent row is shown, and where
 * a record is read. The dictionary is replaced by a small table, so the expected names depend on
 * nothing outside this file.
 */
import { expect, test, vi } from 'vitest'
import { letters } from '@/core/options'
import { readByHost, readByPage, type Reading } from './opening'
import { attitude, counts, isSet, namesOf } from './table'

// Vitest hoists this call above the imports, so `./table` gets the mock. The key '4,5' stands for
// a single code that contains a comma.
vi.mock('@/common/script/dictionary', () => ({
  dictionary: { name: (_: string, code: string) => ({ '1': '一', '2': '二', '4,5': '四五' })[code] ?? '' },
}))

// The whole value is looked up before it is split, so '4,5' gives one name. Parts are not trimmed:
// in '1, 2' the second part is ' 2', which has no name.
test.each([
  ['1', '一'],
  [1, '一'],
  ['1,2', '一,二'],
  ['1,9,2', '一,,二'],
  ['1, 2', '一,'],
  ['4,5', '四五'],
  ['9', ''],
  [null, ''],
])('%j is shown as "%s"', (codes, names) => expect(namesOf({ dict: 'D' }, codes)).toBe(names))

test('fixed lists, pairs and counts', () => {
  expect(namesOf(letters('甲 乙'), 'B')).toBe('乙')
  expect(attitude('产状', 'D', 'A').show({ D: 120, A: '35' })).toBe('120∠35')
  // `R` is missing and becomes empty text, but its unit stays.
  expect(counts('房屋', ['H', 'R'], ['户', '间']).show({ H: 2 })).toBe('2户间')
})

test.each([
  ['', false],
  [0, false],
  ['0', true],
  [null, true],
  [undefined, true],
])('a row that depends on %j: %s', (value, shown) => expect(isSet(value)).toBe(shown))

const source = { sjly: '3', sjlyid: 's', UNIFIEDCODE: 'c' }
test.each<[string, Reading, Reading]>([
  ['a page', readByPage({ ...source, origin: 'st' }, true), { from: 'server', source }],
  ['a page without a source', readByPage({ UNIFIEDCODE: 'c' }, true), undefined],
  [
    'out of the list of the phone',
    readByPage({ ...source, loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  ['a page without a network', readByPage({ UNIFIEDCODE: 'c' }, false), { from: 'phone', UNIFIEDCODE: 'c' }],
  ['embedded', readByHost(source, true), { from: 'server', source }],
  ['embedded without a point', readByHost({ sjly: '3', sjlyid: 's' }, true), undefined],
  ['embedded without a network', readByHost(source, false), { from: 'phone', UNIFIEDCODE: 'c' }],
])('%s', (_, reading, expected) => expect(reading).toEqual(expected))
