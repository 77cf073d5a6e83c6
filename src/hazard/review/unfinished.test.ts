import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import { unfinished } from './unfinished'

vi.mock('@/common/script/session', () => ({ session: { userId: () => '1' } }))
const waiting = vi.hoisted(() => new Map<string, object>())
vi.mock('../offline/waiting', () => ({ findWaiting: async () => waiting }))

beforeEach(async () => {
  await kept.clear('')
  waiting.clear()
})
const patrol = (ISYHDCHANGE: number, DECLAREGUID = '') => ({ GUID: 'x', TASKGUID: 't', ISYHDCHANGE, DECLAREGUID })
const SURVEY = 'survey:LANDSLIP:history:t'
const NEW = 'new p 滑坡'

test.each([
  ['what was found', patrol(1), 'patrol:t', true],
  ['its record, begun as a new one', patrol(1), 'patrol:t:new:y', true],
  ['the survey of a change', patrol(2, 'd'), SURVEY, true],
  ['a survey that nothing needs', patrol(1), SURVEY, false],
  ['the survey of a point that is written off', patrol(3, 'd'), SURVEY, false],
  ['a write-off that is a change by now', patrol(2, 'd'), 'declaration:writeOff:t', false],
  ['another patrol', patrol(2, 'd'), 'survey:LANDSLIP:history:tt', false],
  ['a new point, which has no change', patrol(1, 'd'), `survey:LANDSLIP:history:${NEW}`, true],
])('a draft of %s', async (_, record, draft, stands) => {
  await kept.set(`draft:1:${draft}`, { fields: { A: 'b' } })
  // A new point is filled in before it has a task; the note alone says nothing.
  await kept.set(`filed:1:${NEW}`, { XC_RECORDGUID: 'x' })
  await kept.set('filed:1:other', { XC_RECORDGUID: 'z' })
  expect(Boolean(await unfinished(record))).toBe(stands)
})

test.each([
  ['the key of this phone', { ...patrol(2, 'd'), GUID: 'y' }, true],
  ['a key of its own', { ...patrol(2, 'd'), XCTIME: '2026-03-16T08:00:00', XCINFO: '裂缝加宽' }, true],
  ['other words', { ...patrol(2, 'd'), XCTIME: '2026-03-16T09:00:00', XCINFO: '裂缝加宽' }, false],
])('a new point whose answer was lost is there under %s', async (_, record, stands) => {
  await kept.set(`draft:1:patrol:${NEW}:new:y`, { fields: { A: 'b' } })
  await kept.set(`filed:1:${NEW}`, { record: { GUID: 'y', XCTIME: '2026-03-16 08:00', XCINFO: '裂缝加宽' } })
  expect(Boolean(await unfinished(record))).toBe(stands)
})

test('a record that waits for its upload is not handed in as it was before', async () => {
  expect(await unfinished(patrol(1))).toBeUndefined()
  waiting.set('t', {})
  expect(await unfinished(patrol(1))).toContain('上传')
})
