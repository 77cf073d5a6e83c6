import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import { whyNotSubmittable } from './submitChecks'

vi.mock('@/common/script/session', () => ({ session: { userId: () => '1' } }))
const pendingTasks = vi.hoisted(() => new Map<string, object>())
vi.mock('../offline/pendingUploads', () => ({ findPendingUploads: async () => pendingTasks }))

beforeEach(async () => {
  await kept.clear('')
  pendingTasks.clear()
})
const patrol = (ISYHDCHANGE: number, DECLAREGUID = '') => ({ GUID: 'x', TASKGUID: 't', ISYHDCHANGE, DECLAREGUID })
const SURVEY = 'survey:LANDSLIP:history:t'
const NEW = 'new p 滑坡'

test.each([
  ['a draft of the record blocks submitting', patrol(1), 'patrol:t', true],
  ['a draft of the record that began as a new one blocks submitting', patrol(1), 'patrol:t:new:y', true],
  ['a draft of the survey blocks a patrol that declares a change', patrol(2, 'd'), SURVEY, true],
  ['a draft of the survey does not block a patrol without a change', patrol(1), SURVEY, false],
  ['a draft of the survey does not block a write-off', patrol(3, 'd'), SURVEY, false],
  [
    'a draft of the write-off does not block a patrol that declares a change by now',
    patrol(2, 'd'),
    'declaration:writeOff:t',
    false,
  ],
  ['a draft of another patrol does not block this one', patrol(2, 'd'), 'survey:LANDSLIP:history:tt', false],
  [
    'a draft of the survey blocks the patrol of a new point, also without a change',
    patrol(1, 'd'),
    `survey:LANDSLIP:history:${NEW}`,
    true,
  ],
])('%s', async (_, record, draft, blocks) => {
  await kept.set(`draft:1:${draft}`, { fields: { A: 'b' } })
  // The first progress note connects the draft of a new point to this patrol. The second belongs to another patrol, and
  // blocks nothing.
  await kept.set(`filed:1:${NEW}`, { XC_RECORDGUID: 'x' })
  await kept.set('filed:1:other', { XC_RECORDGUID: 'z' })
  expect(Boolean(await whyNotSubmittable(record))).toBe(blocks)
})

const sentPoint = { UNIFIEDCODE: 'c', DISASTERUNITNAME: '青龙嘴' }
const saved = { ...patrol(2, 'd'), XCINFO: '新增隐患点' }
test.each([
  [
    'a new point that got no response is recognised by the key of its patrol',
    { ...saved, GUID: 'y' },
    { ...sentPoint, DISASTERUNITNAME: '大坪' },
    NEW,
    true,
  ],
  [
    'a new point that got no response is recognised by its code and name if the server gave the patrol another key',
    saved,
    sentPoint,
    NEW,
    true,
  ],
  [
    'a point with the same name and another code is not taken for the new point',
    saved,
    { ...sentPoint, UNIFIEDCODE: 'c2' },
    NEW,
    false,
  ],
  ['a patrol without a declaration is not taken for the one of the new point', saved, undefined, NEW, false],
  ['a draft of an earlier task is not taken for the one of the new point', saved, sentPoint, 'earlier', false],
])('%s', async (_, record, declared, name, blocks) => {
  const tries = [{ data: sentPoint, typed: {}, at: '' }]
  await kept.set(`draft:1:declaration:change:${name}:new:y`, { fields: { A: 'b' }, achieved: { tries } })
  await kept.set(`filed:1:${name}`, { record: { GUID: 'y', XCINFO: '新增隐患点' } })
  expect(Boolean(await whyNotSubmittable(record, declared))).toBe(blocks)
})

test('a patrol with a pending upload cannot be submitted', async () => {
  expect(await whyNotSubmittable(patrol(1))).toBeUndefined()
  pendingTasks.set('t', {})
  expect(await whyNotSubmittable(patrol(1))).toContain('上传')
})
