/*
 * Checks where survey records are read, for separate pages and for embedded views, with the
 * network on and off. The readings are computed while the table is built, so the shared test body
 * only compares two plain objects, and an exception in either function would stop the whole table,
 * not one case.
 */
import { expect, test } from 'vitest'
import { readByHost, readByPage, type Reading } from './survey'

/**
 * The first case adds `origin` to this, and `toEqual` would fail if that extra query parameter
 * reached the source.
 */
const source = { sjly: '3', sjlyid: 's', UNIFIEDCODE: 'c' }
test.each<[string, Reading, Reading]>([
  [
    'a page reads its record from the server',
    readByPage({ ...source, origin: 'st' }, true),
    { from: 'server', source },
  ],
  ['a page without a data source stays empty', readByPage({ UNIFIEDCODE: 'c' }, true), undefined],
  [
    'a page that the list of local records opens reads from the phone',
    readByPage({ ...source, loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'a page that the list of local records opens for a task without a data source reads from the phone',
    readByPage({ UNIFIEDCODE: 'c', loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'a page reads from the phone when offline',
    readByPage({ UNIFIEDCODE: 'c' }, false),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  ['an embedded view reads its record from the server', readByHost(source, true), { from: 'server', source }],
  ['an embedded view without a point stays empty', readByHost({ sjly: '3', sjlyid: 's' }, true), undefined],
  [
    'an embedded view reads from the phone when offline',
    readByHost(source, false),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
])('%s', (_, reading, expected) => expect(reading).toEqual(expected))
