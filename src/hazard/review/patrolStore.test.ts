import { expect, test, vi } from 'vitest'
import { hazardBasicInfoApi } from '@/common/hazard/hazardBasicInfoApi'
import { screenApi } from '@/common/hazard/screenApi'
import { localRecords } from '@/common/script/db/localRecords'
import { user } from '@/common/script/user'
import type { Row } from '@/platform/types'
import { patrolToSave } from './patrolRecord'
import { createPatrolStore } from './patrolStore'
import { isSamePatrolAsSent } from './serverPatrolStore'

vi.mock('@/common/script/session', () => ({
  session: { userId: () => '12', user: () => ({}), hazardCredentials: () => ({}) },
}))

const baseVersion = { ISYHDCHANGE: 3, DECLAREGUID: 'write-off' }

test.each([
  [
    'a patrol keeps its declaration if its result stays the same',
    { ...baseVersion, ISYHDCHANGE: '3' },
    '',
    'write-off',
  ],
  ['a patrol loses its declaration if its result changes', { ...baseVersion, ISYHDCHANGE: '2' }, '', ''],
  [
    'a patrol whose result changes gets the declaration for the new result',
    { ...baseVersion, ISYHDCHANGE: '2' },
    'change',
    'change',
  ],
  [
    'a patrol keeps the declaration that a colleague saved together with another result',
    { ISYHDCHANGE: 2, DECLAREGUID: 'theirs' },
    '',
    'theirs',
  ],
  ['a patrol that found no change is saved without a declaration', { ...baseVersion, ISYHDCHANGE: '1' }, 'change', ''],
  [
    'the patrol of a new point keeps its declaration',
    { ISYHDCHANGE: '2', DECLAREGUID: 'new' },
    '',
    'new',
    { DECLAREGUID: 'new', ISYHDCHANGE: '0' },
  ],
])('%s', (_, record, declared, DECLAREGUID, opened: Row = baseVersion) => {
  expect(patrolToSave(record, () => declared, opened)).toEqual({ ISYHDCHANGE: Number(record.ISYHDCHANGE), DECLAREGUID })
})

const sent = { GUID: 'x', XCLEVEL: 'B', XCPEOPLE: '何敏', XCINFO: '没有变化', NOTE: '', ISYHDCHANGE: '1' }
test.each([
  [
    'a patrol that was sent is found on the server by its key, even if it was corrected later',
    { GUID: 'x', XCINFO: '有裂缝' },
    true,
  ],
  [
    'a patrol that was sent is found on the server by its content if the server gave it another key',
    { ...sent, GUID: 'y', ISYHDCHANGE: 1, NOTE: '看过了' },
    true,
  ],
  [
    "a colleague's patrol with the same content is not recognised as the sent patrol",
    { ...sent, GUID: 'y', CREATORUSERID: '77' },
    false,
  ],
  [
    "a colleague's patrol with other content is not recognised as the sent patrol",
    { ...sent, GUID: 'y', XCPEOPLE: '唐敏' },
    false,
  ],
])('%s', (_, serverVersion, expected) => expect(isSamePatrolAsSent(serverVersion, sent)).toBe(expected))

const keys = { TASKGUID: 'open', XCRECORDID: '', patrolDraftKey: '', defaultResult: '', declareGuid: () => '' }

test('a patrol of another task is not recognised as the open patrol, even if both have the same content', async () => {
  const store = createPatrolStore(keys, true)
  vi.spyOn(user, 'GetEntityByTASKGUID').mockResolvedValue({ Success: true, Result: { ...sent, GUID: 'y' } } as never)
  const find = (TASKGUID: string) => store.find!({ data: { ...sent, TASKGUID }, at: '' })
  expect(await find('open')).toMatchObject({ key: 'y' })
  expect(await find('another')).toBe('absent')
})

test('offline, a saved patrol that is not on the phone does not open as a new one', async () => {
  vi.spyOn(localRecords, 'find').mockResolvedValue(undefined)
  const open = (XCRECORDID: string) => createPatrolStore({ ...keys, XCRECORDID }, false).open('id')
  expect(await open('saved')).toEqual({ refused: expect.stringContaining('不在手机上') })
  expect(await open('')).toMatchObject({ isNew: true })
})

test.each([
  ['changes the point', '2', 'd', false, /修改申请表.*“应用”页的“巡排查”/],
  ['writes off the point', '3', 'd', false, /修改申请表.*“应用”页的“巡排查”/],
  ['reports a new point without a change', '1', 'd', true, /修改申请表.*“应用”页的“巡排查”/],
  ['reports a new point and has no result', '', 'd', true, /修改申请表.*“应用”页的“巡排查”/],
  ['changes the point, but has no declaration', '2', '', false, /申请表还没有填写.*“应用”页的“巡排查”/],
  ['found no change, and had a declaration before', '1', 'd', false, /^$/],
])(
  'after the record of a patrol was saved alone, the user reads where its declaration is: the patrol %s',
  async (_, ISYHDCHANGE, DECLAREGUID, isNewPoint, text) => {
    const reply = (Result: unknown) => ({ Success: true, Result }) as never
    vi.spyOn(screenApi, 'GetFormData').mockResolvedValue(reply({ UNIFIEDCODE: 'code' }))
    vi.spyOn(hazardBasicInfoApi, 'GetEntityByUNIFIEDCODE').mockResolvedValue(
      reply({ resultdata: isNewPoint ? null : { UNIFIEDCODE: 'code' } }),
    )
    vi.spyOn(user, 'SaveEntityXC').mockResolvedValue(reply({ type: 1, resultdata: 'x' }))
    const record = { GUID: 'x', ISYHDCHANGE, DECLAREGUID }
    const context = { opened: { record }, existingKey: '', noteSentValues: async () => {} }
    const outcome = await createPatrolStore(keys, true).save(record, context as never)
    expect(outcome.ok && (outcome.todo ?? '')).toMatch(text)
  },
)
