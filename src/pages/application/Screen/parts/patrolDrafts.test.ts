import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { POINT_CHANGED, POINT_UNCHANGED, POINT_WRITTEN_OFF } from '@/core/review'
import { CHANGE_TAB, patrolForm } from '@/hazard/review/patrolForm'
import { whyNotSubmittable } from '@/hazard/review/unsavedPatrolInput'
import { kept } from '@/platform/kept'
import { fillPhone } from '@/platform/kept.full'
import type { Page, Row } from '@/platform/types'
import { findPageDrafts } from '@/record/form/storedDrafts'
import { bgScreen, hxScreen } from './declarationForms'
import {
  addToDeclarationDraft,
  discardFirstDrafts,
  moveNewPointDraftsToTask,
  offerToRestoreUnsavedPoint,
} from './patrolDrafts'
import { trackPartsOnServer } from './patrolProgress'

vi.mock('@/common/script/session', () => ({ session: { userId: () => '1' } }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('@/components/m-video/localMedia', () => ({
  fileLocation: ({ path }: Row) => path,
  findUnsentFiles: async (paths: string[] = []) => paths.map((path) => ({ path })),
  deletePendingAttachments: async () => {},
  deleteMediaRowsAndFiles: async () => {},
}))
vi.mock('@/hazard/offline/samePoint', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  isDeclaredPointOnPhone: async ({ UNIFIEDCODE }: Row) => UNIFIEDCODE === 'registered',
}))
beforeEach(() => kept.clear(''))

const FORM = 'draft:1:declaration:change:'
const sentPoint = { UNIFIEDCODE: 'c', DISASTERUNITNAME: '青龙嘴' }
const tries = [{ data: sentPoint, typed: {}, at: '2026-03-16 08:00:00' }]

// Two new points can get the same code: if the first point never reaches the server, its code is given to the next
// point.
test.each([
  ['move to a task with the same code and name', { tries }, 'k1', '青龙嘴', true],
  ["do not move to a colleague's point that has the same code", { tries }, 'k1', '大坪', false],
  ['do not move to another point if the new point was refused', undefined, 'k1', '青龙嘴', false],
  ['move to a task whose record has the same key, even if the name differs', { tries }, 'x', '大坪', true],
])('the drafts of a new point %s', async (_, achieved, GUID, name, moves) => {
  await kept.set('filed:1:new p 滑坡 1', { XC_RECORDGUID: '', record: { GUID: 'x' } })
  await kept.set(`${FORM}new p 滑坡 1:new:y`, { fields: { ...sentPoint, WXHS: '7' }, achieved })
  await moveNewPointDraftsToTask('t', { GUID, DECLAREGUID: 'd' }, { UNIFIEDCODE: 'c', DISASTERUNITNAME: name })
  expect(await kept.keys(FORM)).toEqual([`${FORM}${moves ? 't' : 'new p 滑坡 1'}:new:y`])
})

test.each([
  ['offers a new point of this project', 'new p 滑坡 1', false, true],
  ['offers a new point that was begun offline, without a project', 'new  滑坡 1', false, true],
  ['does not offer a point without a project whose save has begun', 'new  滑坡 1', true, false],
  ['does not offer a point of another project', 'new q 滑坡 1', false, false],
])('the form for a new point in a project %s', async (_, draftKey, hasBegunSave, isOffered) => {
  await kept.set(`${FORM}${draftKey}:new:y`, { fields: { WXHS: '7' } })
  if (hasBegunSave) await kept.set(`filed:1:${draftKey}`, { XC_RECORDGUID: '', record: { GUID: 'x' } })
  const dialog = vi.fn(async () => 'ok')
  await offerToRestoreUnsavedPoint({ ref: {}, dialog } as unknown as Page, 'here', 'new p 滑坡', 'new  滑坡')
  expect(await kept.keys(FORM)).toEqual([`${FORM}${isOffered ? 'here' : draftKey}:new:y`])
})

test('the form for a new point in a project first offers the point of this project', async () => {
  await kept.set(`${FORM}new  滑坡 1:new:y`, { fields: { WXHS: '7' }, at: '1' })
  await kept.set(`${FORM}new p 滑坡 2:new:y`, { fields: { WXHS: '8' }, at: '2' })
  const dialog = vi.fn(async () => 'ok')
  await offerToRestoreUnsavedPoint({ ref: {}, dialog } as unknown as Page, 'here', 'new p 滑坡', 'new  滑坡')
  expect(await kept.get(`${FORM}here:new:y`)).toMatchObject({ fields: { WXHS: '8' } })
})

test('a new point that was begun offline is not offered if the user has registered it since, but its draft stays', async () => {
  const registered = `${FORM}new  滑坡 1:new:y`
  await kept.set(registered, { fields: { UNIFIEDCODE: 'registered' }, at: '1' })
  await kept.set(`${FORM}new  滑坡 2:new:y`, { fields: { UNIFIEDCODE: 'c' }, at: '2' })
  const dialog = vi.fn(async () => 'ok')
  await offerToRestoreUnsavedPoint({ ref: {}, dialog } as unknown as Page, 'here', 'new p 滑坡', 'new  滑坡')
  expect(dialog).toHaveBeenCalledOnce()
  expect((await kept.keys(FORM)).toSorted()).toEqual([`${FORM}here:new:y`, registered])
})

test('if the user does not restore the new points that were begun offline, all stay for another project', async () => {
  const keys = ['1', '2'].map((name) => `${FORM}new  滑坡 ${name}:new:y`)
  for (const key of keys) await kept.set(key, { fields: { WXHS: '7' } })
  const dialog = vi.fn(async () => 'cancel')
  await offerToRestoreUnsavedPoint({ ref: {}, dialog } as unknown as Page, 'here', 'new p 滑坡', 'new  滑坡')
  expect(dialog).toHaveBeenCalledTimes(2)
  expect(await kept.keys(FORM)).toEqual(keys)
})

test.each([
  [patrolForm, POINT_UNCHANGED],
  [bgScreen, POINT_CHANGED],
  [hxScreen, POINT_WRITTEN_OFF],
])("a patrol can't be submitted while the phone has unsaved input of its form $name", async ({ name }, ISYHDCHANGE) => {
  await kept.set(`draft:1:${name}:t`, { fields: { WXHS: '7' } })
  expect(await whyNotSubmittable({ GUID: 'x', TASKGUID: 't', ISYHDCHANGE })).toContain('没有保存到服务器')
})

test.each([
  ['the first patrol', {}],
  ['an existing patrol', { GUID: 'r' }],
])('on a full phone, a retry after a restart still knows which parts of %s the server has', async (_, listedRecord) => {
  const makeRoom = fillPhone()
  const openPage = () => trackPartsOnServer('t', listedRecord, async () => {})
  openPage().updateProgress({ DECLAREGUID: 'd' })
  await vi.waitFor(async () => expect(await kept.keys()).toHaveLength(1))
  const progress = openPage()
  await progress.restore()
  expect(progress.storedParts.DECLAREGUID).toBe('d')
  makeRoom()
})

test.each(['t', 't:new:x'])(
  "if a colleague was the first to declare a change, the user's draft %s keeps its photos from offline work",
  async (key) => {
    await kept.set(FORM + key, { fields: { WXHS: '7' }, here: ['photo'] })
    async function expectDraft() {
      const draft = { fields: { WXHS: '7', SCALE: '3' }, here: ['photo'] }
      expect(await kept.get(`${FORM}t`)).toMatchObject(draft)
      return true
    }
    // The phone may close the app while the old draft is being deleted.
    const remove = vi.spyOn(kept, 'remove').mockImplementation(expectDraft)
    await addToDeclarationDraft('t', CHANGE_TAB, { WXHS: '6', SCALE: '3' })
    await expectDraft()
    remove.mockRestore()
  },
)

test('if the user discards the drafts of a patrol, deferred saves stay, drafts that get their own question, and later input', async () => {
  const typed = { fields: { WXHS: '7' }, at: '1' }
  const saved = { ...typed, saved: { ...typed, photos: [] } }
  const drafts = {
    'patrol:t': typed,
    'declaration:change:t:new:x': typed,
    'declaration:remove:t': typed,
    'declaration:change:t:new:y': { ...typed, at: '2' },
    'survey:LANDSLIP:history:t': { ...saved, fields: { WXHS: '8' }, at: '2' },
  }
  for (const [key, draft] of Object.entries(drafts)) await kept.set(`draft:1:${key}`, draft)
  const found = await findPageDrafts('t')
  await kept.set('draft:1:declaration:remove:t', { ...typed, at: '3' })
  await discardFirstDrafts(found)
  const left = Object.fromEntries(
    (await findPageDrafts('t')).map(({ storageKey, draft }) => [storageKey, draft.fields]),
  )
  expect(left).toEqual({
    'draft:1:declaration:change:t:new:y': { WXHS: '7' },
    'draft:1:declaration:remove:t': { WXHS: '7' },
    'draft:1:survey:LANDSLIP:history:t': { WXHS: '7' },
  })
})
