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

const here = { UNIFIEDCODE: 'c', DISASTERUNITNAME: '青龙嘴' }
const saved = { ...patrol(2, 'd'), XCINFO: '新增隐患点' }
test.each([
  ['under the key of this phone', { ...saved, GUID: 'y' }, { ...here, DISASTERUNITNAME: '大坪' }, NEW, true],
  ['under a key of its own', saved, here, NEW, true],
  ['and it is another one of the same words', saved, { ...here, UNIFIEDCODE: 'c2' }, NEW, false],
  ['and nobody has declared it', saved, undefined, NEW, false],
  ['and the draft is of an earlier task there', saved, here, 'earlier', false],
])('a new point whose answer was lost is there %s', async (_, record, declared, name, stands) => {
  const tries = [{ data: here, typed: {}, at: '' }]
  await kept.set(`draft:1:declaration:change:${name}:new:y`, { fields: { A: 'b' }, achieved: { tries } })
  await kept.set(`filed:1:${name}`, { record: { GUID: 'y', XCINFO: '新增隐患点' } })
  expect(Boolean(await unfinished(record, declared))).toBe(stands)
})

test('a record that waits for its upload is not handed in as it was before', async () => {
  expect(await unfinished(patrol(1))).toBeUndefined()
  waiting.set('t', {})
  expect(await unfinished(patrol(1))).toContain('上传')
})
