import { expect, test } from 'vitest'
import { readByHost, readByPage, type Reading } from './survey'

const source = { sjly: '3', sjlyid: 's', UNIFIEDCODE: 'c' }
test.each<[string, Reading, Reading]>([
  ['a page', readByPage({ ...source, origin: 'st' }, true), { from: 'server', source }],
  ['a page without a source', readByPage({ UNIFIEDCODE: 'c' }, true), undefined],
  [
    'out of the list of the phone',
    readByPage({ ...source, loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'a task out of that list, which has no source',
    readByPage({ UNIFIEDCODE: 'c', loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  ['a page without a network', readByPage({ UNIFIEDCODE: 'c' }, false), { from: 'phone', UNIFIEDCODE: 'c' }],
  ['embedded', readByHost(source, true), { from: 'server', source }],
  ['embedded without a point', readByHost({ sjly: '3', sjlyid: 's' }, true), undefined],
  ['embedded without a network', readByHost(source, false), { from: 'phone', UNIFIEDCODE: 'c' }],
])('%s', (_, reading, expected) => expect(reading).toEqual(expected))
