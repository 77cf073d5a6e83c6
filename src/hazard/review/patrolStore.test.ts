import { expect, test } from 'vitest'
import type { Row } from '@/platform/types'
import { patrolToSave } from './patrolStore'

const came = { ISYHDCHANGE: 3, DECLAREGUID: 'write-off' }

test.each([
  ['the answer stays, and its declaration', { ...came, ISYHDCHANGE: '3' }, '', 'write-off'],
  ['another answer leaves the declaration behind', { ...came, ISYHDCHANGE: '2' }, '', ''],
  ['another answer with a declaration of its own', { ...came, ISYHDCHANGE: '2' }, 'change', 'change'],
  ['a colleague has answered and declared anew', { ISYHDCHANGE: 2, DECLAREGUID: 'theirs' }, '', 'theirs'],
  ['no change declares nothing', { ...came, ISYHDCHANGE: '1' }, 'change', ''],
  [
    'a new point stays declared',
    { ISYHDCHANGE: '2', DECLAREGUID: 'new' },
    '',
    'new',
    { DECLAREGUID: 'new', ISYHDCHANGE: '0' },
  ],
])('%s', (_, record, declared, DECLAREGUID, opened: Row = came) => {
  expect(patrolToSave(record, () => declared, opened)).toEqual({ ISYHDCHANGE: Number(record.ISYHDCHANGE), DECLAREGUID })
})
