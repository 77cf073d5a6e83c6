import { expect, test, vi } from 'vitest'
import type { Row } from '@/platform/types'
import { isSent, patrolToSave } from './patrolStore'

vi.mock('@/common/script/session', () => ({ session: { userId: () => '12' } }))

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

const sent = { GUID: 'x', XCLEVEL: 'B', XCPEOPLE: '何敏', XCINFO: '没有变化', NOTE: '', ISYHDCHANGE: '1' }
test.each([
  ['under its key, corrected since', { GUID: 'x', XCINFO: '有裂缝' }, true],
  ["under a key of the server's own", { ...sent, GUID: 'y', ISYHDCHANGE: 1, NOTE: '看过了' }, true],
  ["a colleague's that says the same", { ...sent, GUID: 'y', CREATORUSERID: '77' }, false],
  ["a colleague's", { ...sent, GUID: 'y', XCPEOPLE: '唐敏' }, false],
])('what was sent is found again: %s', (_, there, found) => expect(isSent(there, sent)).toBe(found))
