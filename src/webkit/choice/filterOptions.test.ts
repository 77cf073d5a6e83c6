import { expect, test } from 'vitest'
import { filterOptions, findItems, nameItems } from './filterOptions'

const fruits = ['Apple', 'banana', 'Cherry'].map((name) => ({ name }))

test('the options are filtered with a regular expression that ignores case, and an invalid expression gives undefined', () => {
  expect(filterOptions(fruits, 'a')?.map(({ name }) => name)).toEqual(['Apple', 'banana'])
  expect(filterOptions(fruits, '(')).toBeUndefined()
  expect(filterOptions(fruits, '')).toEqual(fruits)
})

test('a selected entry with the code "2" is replaced by the dictionary item with the code 2', () => {
  const items = [
    { F_ItemName: '滑坡', F_ItemValue: 2 },
    { F_ItemName: '崩塌', F_ItemValue: 0 },
  ]
  nameItems(items)
  expect(findItems([{ subcode: '2' }, { subcode: 0 }], items)).toEqual(items)
  expect(findItems([{ subcode: '2' }, { subcode: '' }], items)).toBeUndefined()
})
