import { expect, test } from 'vitest'
import { readSourceForEmbeddedView, readSourceForPage, type ReadFrom } from './surveyViewStore'

const source = { sjly: '3', sjlyid: 's', UNIFIEDCODE: 'c' }
test.each<[string, ReadFrom, ReadFrom]>([
  [
    'if the app is online, a survey page reads its record from the server',
    readSourceForPage({ ...source, origin: 'st' }, true),
    { from: 'server', source },
  ],
  [
    'if the query of a survey page has no data source, the page stays empty',
    readSourceForPage({ UNIFIEDCODE: 'c' }, true),
    undefined,
  ],
  [
    'if the user opens a survey page from the list of local records, it reads from the phone',
    readSourceForPage({ ...source, loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'if the user opens a survey page from the list of local records, it needs no data source',
    readSourceForPage({ UNIFIEDCODE: 'c', loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'if the app is offline, a survey page reads its record from the phone',
    readSourceForPage({ UNIFIEDCODE: 'c' }, false),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'if the app is online, a survey view within another page reads its record from the server',
    readSourceForEmbeddedView(source, true),
    { from: 'server', source },
  ],
  [
    'if a survey view within another page gets no code of a point, the view stays empty',
    readSourceForEmbeddedView({ sjly: '3', sjlyid: 's' }, true),
    undefined,
  ],
  [
    'if the app is offline, a survey view within another page reads its record from the phone',
    readSourceForEmbeddedView(source, false),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
])('%s', (_, reading, expected) => expect(reading).toEqual(expected))
