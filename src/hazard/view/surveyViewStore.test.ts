import { expect, test } from 'vitest'
import { embeddedReadsFrom, pageReadsFrom, type ReadFrom } from './surveyViewStore'

const source = { sjly: '3', sjlyid: 's', UNIFIEDCODE: 'c' }
test.each<[string, ReadFrom, ReadFrom]>([
  [
    'a survey page reads its record from the server when online',
    pageReadsFrom({ ...source, origin: 'st' }, true),
    { from: 'server', source },
  ],
  [
    'a survey page without a data source in its query stays empty',
    pageReadsFrom({ UNIFIEDCODE: 'c' }, true),
    undefined,
  ],
  [
    'a survey page opened from the list of local records reads from the phone',
    pageReadsFrom({ ...source, loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'a survey page opened from the list of local records needs no data source',
    pageReadsFrom({ UNIFIEDCODE: 'c', loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'a survey page reads from the phone when offline',
    pageReadsFrom({ UNIFIEDCODE: 'c' }, false),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'an embedded survey view reads its record from the server when online',
    embeddedReadsFrom(source, true),
    { from: 'server', source },
  ],
  [
    'an embedded survey view without a point stays empty',
    embeddedReadsFrom({ sjly: '3', sjlyid: 's' }, true),
    undefined,
  ],
  [
    'an embedded survey view reads from the phone when offline',
    embeddedReadsFrom(source, false),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
])('%s', (_, reading, expected) => expect(reading).toEqual(expected))
