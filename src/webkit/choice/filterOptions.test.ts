/*
 * Checks the text filter of the selects and the lookup of dictionary items by code.
 */
import { expect, test } from 'vitest'
import { filterOptions, findItemsBySubcode, addNameAndValueFields } from './filterOptions'

const fruits = ['Apple', 'banana', 'Cherry'].map((name) => ({ name }))

test('a filter is a regular expression that ignores case; an invalid expression returns undefined', () => {
  expect(filterOptions(fruits, 'a')?.map(({ name }) => name)).toEqual(['Apple', 'banana'])
  expect(filterOptions(fruits, '(')).toBeUndefined()
  expect(filterOptions(fruits, '')).toEqual(fruits)
})

test('the dictionary item with the same code replaces a selected entry, even if only one of the two codes is a number', () => {
  const items = [
    { F_ItemName: '滑坡', F_ItemValue: 2 },
    { F_ItemName: '崩塌', F_ItemValue: 0 },
  ]
  // Sets `value` in place, which the lookup compares. The code 0 is copied too, because only
  // `undefined` and '' are skipped.
  addNameAndValueFields(items)
  expect(findItemsBySubcode([{ subcode: '2' }, { subcode: 0 }], items)).toEqual(items)
  // One empty `subcode` makes the whole result `undefined`, although '2' has a match.
  expect(findItemsBySubcode([{ subcode: '2' }, { subcode: '' }], items)).toBeUndefined()
})
