import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import { whyNotSubmittable } from './unsavedPatrolInput'

vi.mock('@/common/script/session', () => ({ session: { userId: () => '1' } }))
const pendingTasks = vi.hoisted(() => new Map<string, object>())
const findPendingUploadsByRecord = vi.hoisted(() => vi.fn())
vi.mock('../offline/pendingUploads', () => ({ findPendingUploadsByRecord }))

beforeEach(async () => {
  await kept.clear('')
  pendingTasks.clear()
  findPendingUploadsByRecord.mockResolvedValue(pendingTasks)
})
const patrol = (ISYHDCHANGE: number, DECLAREGUID = '') => ({ GUID: 'x', TASKGUID: 't', ISYHDCHANGE, DECLAREGUID })
const SURVEY = 'survey:LANDSLIP:history:t'
const NEW = 'new p 滑坡'

test.each([
  ['a draft of the record blocks the submission of the patrol', patrol(1), 'patrol:t', true],
  [
    'a draft that was begun before the first save of the record blocks the submission of the patrol',
    patrol(1),
    'patrol:t:new:y',
    true,
  ],
  ['a draft of the survey blocks the submission of a patrol that found a change', patrol(2, 'd'), SURVEY, true],
  ['a draft of the survey does not block the submission of a patrol that found no change', patrol(1), SURVEY, false],
  [
    'a draft of the survey does not block the submission of a patrol that writes off the point',
    patrol(3, 'd'),
    SURVEY,
    false,
  ],
  [
    'a draft of a write-off does not block the submission of a patrol that now declares a change',
    patrol(2, 'd'),
    'declaration:writeOff:t',
    false,
  ],
  [
    'a draft that belongs to another patrol does not block the submission',
    patrol(2, 'd'),
    'survey:LANDSLIP:history:tt',
    false,
  ],
  [
    'if a patrol reports a new point, a draft of the survey blocks the submission, even if the patrol found no change',
    patrol(1, 'd'),
    `survey:LANDSLIP:history:${NEW}`,
    true,
  ],
])('%s', async (_, record, draft, blocks) => {
  await kept.set(`draft:1:${draft}`, { fields: { A: 'b' } })
  // The first entry is the progress of a patrol that reports a new point. The record of that patrol has the key 'x',
  // like the record in these tests, so the drafts of the new point belong to this record. The second entry belongs to
  // another patrol and must have no effect.
  await kept.set(`filed:1:${NEW}`, { XC_RECORDGUID: 'x' })
  await kept.set('filed:1:other', { XC_RECORDGUID: 'z' })
  expect(Boolean(await whyNotSubmittable(record))).toBe(blocks)
})

const sentPoint = { UNIFIEDCODE: 'c', DISASTERUNITNAME: '青龙嘴' }
const saved = { ...patrol(2, 'd'), XCINFO: '新增隐患点' }
test.each([
  [
    'an unconfirmed new point is recognised on the server by the key of its patrol',
    { ...saved, GUID: 'y' },
    { ...sentPoint, DISASTERUNITNAME: '大坪' },
    NEW,
    true,
  ],
  [
    'an unconfirmed new point is recognised by its code and name if the server gave its patrol another key',
    saved,
    sentPoint,
    NEW,
    true,
  ],
  [
    'a point with the same name but another code is not recognised as the unconfirmed new point',
    saved,
    { ...sentPoint, UNIFIEDCODE: 'c2' },
    NEW,
    false,
  ],
  [
    'a patrol without a declaration is not recognised as the patrol of the unconfirmed new point',
    saved,
    undefined,
    NEW,
    false,
  ],
  ['a draft of an existing task is not recognised as a draft of the new point', saved, sentPoint, 'earlier', false],
])('%s', async (_, record, declared, name, blocks) => {
  const tries = [{ data: sentPoint, typed: {}, at: '' }]
  await kept.set(`draft:1:declaration:change:${name}:new:y`, { fields: { A: 'b' }, achieved: { tries } })
  await kept.set(`filed:1:${name}`, { record: { GUID: 'y', XCINFO: '新增隐患点' } })
  expect(Boolean(await whyNotSubmittable(record, declared))).toBe(blocks)
})

test('a patrol that has a pending upload, or may have one, cannot be submitted', async () => {
  expect(await whyNotSubmittable(patrol(1))).toBeUndefined()
  pendingTasks.set('t', {})
  expect(await whyNotSubmittable(patrol(1))).toContain('请上传后再提交')
  findPendingUploadsByRecord.mockResolvedValue(undefined)
  expect(await whyNotSubmittable(patrol(1))).toContain('本地数据读取失败')
})
