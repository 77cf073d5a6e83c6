import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { CHANGED, UNCHANGED, WRITTEN_OFF } from '@/core/review'
import { patrolForm } from '@/hazard/review/patrolForm'
import { unfinished } from '@/hazard/review/unfinished'
import { kept } from '@/platform/kept'
import { bgScreen, hxScreen } from './declaration'
import { takeOverNew } from './noted'

vi.mock('@/common/script/session', () => ({ session: { userId: () => '1' } }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
beforeEach(() => kept.clear(''))

const FORM = 'draft:1:declaration:change:'
const sent = { UNIFIEDCODE: 'c', DISASTERUNITNAME: '青龙嘴' }
const tries = [{ data: sent, typed: {}, at: '2026-03-16 08:00:00' }]

// The server gives a code again that has never arrived with a point.
test.each([
  ['the task that it has become', { tries }, 'k1', '青龙嘴', true],
  ["a colleague's new point with its code", { tries }, 'k1', '大坪', false],
  ['another point, when it was refused', undefined, 'k1', '青龙嘴', false],
  ['the task with its key, whatever that is called by now', { tries }, 'x', '大坪', true],
])('what was left of a new point and %s', async (_, achieved, GUID, name, moves) => {
  await kept.set('filed:1:new p 滑坡 1', { XC_RECORDGUID: '', record: { GUID: 'x' } })
  await kept.set(`${FORM}new p 滑坡 1:new:y`, { fields: { ...sent, WXHS: '7' }, achieved })
  await takeOverNew('t', { GUID, DECLAREGUID: 'd' }, { UNIFIEDCODE: 'c', DISASTERUNITNAME: name })
  expect(await kept.keys(FORM)).toEqual([`${FORM}${moves ? 't' : 'new p 滑坡 1'}:new:y`])
})

test.each([
  [patrolForm, UNCHANGED],
  [bgScreen, CHANGED],
  [hxScreen, WRITTEN_OFF],
])('a patrol is not handed in while something of it lies here: $name', async ({ name }, ISYHDCHANGE) => {
  await kept.set(`draft:1:${name}:t`, { fields: { WXHS: '7' } })
  expect(await unfinished({ GUID: 'x', TASKGUID: 't', ISYHDCHANGE })).toContain('没有保存到服务器')
})
