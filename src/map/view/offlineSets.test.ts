import { expect, test } from 'vitest'
import { tileAt, PUBLIC_GRID } from '../tiles/address'
import { findMiddleOfMapSet } from './offlineSets'

/** Imitates the file store of a phone that contains these tiles. A path that ends with "/" is an empty folder. */
const filesWith = (...paths: string[]) => ({
  list: async (folder: string) => {
    const below = paths.filter((path) => `_doc/offLineMap/${path}`.startsWith(`${folder}/`))
    const names = below.map((path) => `_doc/offLineMap/${path}`.slice(folder.length + 1).split('/')[0]!)
    return [...new Set(names)].filter(Boolean).sort()
  },
})

test.each([
  [
    'a complete map set',
    ['a/vec/9/0083/0083_0403.png', 'a/vec/10/0167/0167_0806.png', 'a/vec/10/0167/0167_0807.png'],
    10,
    807,
  ],
  ['a map set with one zoom level', ['a/vec/12/0671/0671_3227.png'], 12, 3227],
  ['a map set whose highest zoom level has no tiles', ['a/vec/9/0083/0083_0403.png', 'a/vec/10/0167/'], 9, 403],
])('`findMiddleOfMapSet` finds a tile near the middle of %s', async (_, tiles, level, x) => {
  const found = (await findMiddleOfMapSet(filesWith(...tiles), 'a'))!
  expect(found.level).toBe(level)
  expect(tileAt(PUBLIC_GRID, level, found.at as [number, number])).toMatchObject({ x })
})

test('if a map set has no tiles, `findMiddleOfMapSet` returns undefined', async () =>
  expect(await findMiddleOfMapSet(filesWith('a/vec/'), 'a')).toBeUndefined())
