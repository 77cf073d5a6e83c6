/*
 * Covers the choice between server, phone and no record, for survey pages and for views embedded
 * in another page. Both functions are pure: the second argument says whether the app is online, so
 * no network or storage has to be mocked.
 */
import { expect, test } from 'vitest'
import { chooseReadSourceForEmbeddedView, chooseReadSourceForPage, type ReadSource } from './surveyViewStore'

const source = { sjly: '3', sjlyid: 's', UNIFIEDCODE: 'c' }
// The calls run while this table is built, and the test body compares their results. For the page,
// the cases fix the order of the checks: with `loginStatus` the phone wins even though `sjly` is
// '3', and without `sjly` only an online page that has no `loginStatus` stays empty.
test.each<[string, ReadSource, ReadSource]>([
  [
    'if the app is online, a survey page reads its record from the server',
    chooseReadSourceForPage({ ...source, origin: 'st' }, true),
    { from: 'server', source },
  ],
  [
    'if the query of a survey page has no data source, the page stays empty',
    chooseReadSourceForPage({ UNIFIEDCODE: 'c' }, true),
    undefined,
  ],
  [
    'if the user opens a survey page from the list of local records, it reads from the phone',
    chooseReadSourceForPage({ ...source, loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'if the user opens a survey page from the list of local records, it needs no data source',
    chooseReadSourceForPage({ UNIFIEDCODE: 'c', loginStatus: 'off' }, true),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'if the app is offline, a survey page reads its record from the phone',
    chooseReadSourceForPage({ UNIFIEDCODE: 'c' }, false),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
  [
    'if the app is online, a survey view within another page reads its record from the server',
    chooseReadSourceForEmbeddedView(source, true),
    { from: 'server', source },
  ],
  [
    'if a survey view within another page gets no code of a point, the view stays empty',
    chooseReadSourceForEmbeddedView({ sjly: '3', sjlyid: 's' }, true),
    undefined,
  ],
  [
    'if the app is offline, a survey view within another page reads its record from the phone',
    chooseReadSourceForEmbeddedView(source, false),
    { from: 'phone', UNIFIEDCODE: 'c' },
  ],
])('%s', (_, reading, expected) => expect(reading).toEqual(expected))
