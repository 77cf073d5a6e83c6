import { expect, test } from 'vitest'
import { tileAt, PUBLIC_GRID } from '../tiles/address'
import { middleOf } from './offlineSets'

/** The folders of a phone that holds these tiles, and some without any. */
const filesWith = (...paths: string[]) => ({
  list: async (folder: string) => {
    const below = paths.filter((path) => `_doc/offLineMap/${path}`.startsWith(`${folder}/`))
    const names = below.map((path) => `_doc/offLineMap/${path}`.slice(folder.length + 1).split('/')[0]!)
    return [...new Set(names)].filter(Boolean).sort()
  },
})

test.each([
  ['whole', ['a/vec/9/0083/0083_0403.png', 'a/vec/10/0167/0167_0806.png', 'a/vec/10/0167/0167_0807.png'], 10, 807],
  ['of one level', ['a/vec/12/0671/0671_3227.png'], 12, 3227],
  ['whose finest level was refused by a full phone', ['a/vec/9/0083/0083_0403.png', 'a/vec/10/0167/'], 9, 403],
])('a set that is %s is found by its tiles', async (_, tiles, level, x) => {
  const found = (await middleOf(filesWith(...tiles), 'a'))!
  expect(found.level).toBe(level)
  expect(tileAt(PUBLIC_GRID, level, found.at as [number, number])).toMatchObject({ x })
})

test('an empty set lies nowhere', async () => expect(await middleOf(filesWith('a/vec/'), 'a')).toBeUndefined())
