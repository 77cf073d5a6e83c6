import { expect, test } from 'vitest'
import { embeddedReadsFrom, pageReadsFrom, type ReadFrom } from './surveyViewStore'

const source = { sjly: '3', sjlyid: 's', UNIFIEDCODE: 'c' }
test.each<[string, ReadFrom, ReadFrom]>([
  [
    'a page reads its record from the server',
    pageReadsFrom({ ...source, origin: 'st' }, true),
    { from: 'server', source },
  ],
  ['a page without a data source stays empty', pageReadsFrom({ UNIFIEDCODE: 'c' }, true), undefined],
  [
    'a page that the list of local records opens reads from the phone',
    pageReadsFrom({ ...source, loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'a page that the list of local records opens for a task without a data source reads from the phone',
    pageReadsFrom({ UNIFIEDCODE: 'c', loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'a page reads from the phone when offline',
    pageReadsFrom({ UNIFIEDCODE: 'c' }, false),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  ['an embedded view reads its record from the server', embeddedReadsFrom(source, true), { from: 'server', source }],
  ['an embedded view without a point stays empty', embeddedReadsFrom({ sjly: '3', sjlyid: 's' }, true), undefined],
  [
    'an embedded view reads from the phone when offline',
    embeddedReadsFrom(source, false),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
])('%s', (_, reading, expected) => expect(reading).toEqual(expected))
