/*
 * Checks what `addToDraft` stores, deletes or reports, and that a search still finds a record's
 * draft when the user's id changes midway. The mocked session and media table read `user` and
 * `photos`, so a test changes the user or the unsent photos by assigning to them. The hooks reset
 * the stored drafts and the id, but `photos.unsent` carries over to the next test.
 */
import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { addToDraft, findDraftsOfRecord, hasDraft } from './storedDrafts'

/** `unsent`: `undefined` if the phone database can't be read. */
const photos = vi.hoisted(() => ({ unsent: [] as string[] | undefined }))
const user = vi.hoisted(() => ({ id: '1' }))
vi.mock('@/common/script/session', () => ({ session: { userId: () => user.id } }))
vi.mock('@/components/m-video/localMedia', () => ({
  fileLocation: ({ path }: Row) => path,
  findUnsentFiles: async (places: string[] = []) =>
    photos.unsent && places.filter((path) => photos.unsent!.includes(path)).map((path) => ({ path })),
}))
beforeEach(() => kept.clear(''))
afterEach(() => void (user.id = '1'))

// A patrol with a draft can't be submitted, so an empty draft would block the patrol.
test('if a draft contains only photos and the user deletes them, `addToDraft` deletes the draft', async () => {
  const isLeft = () => hasDraft(['survey:'], 't')

  // Nothing is stored yet and 'a' is not unsent, so `addToDraft` returns `true` without writing.
  expect(await addToDraft('survey:LANDSLIP', 'history:t', { fields: {}, here: ['a'] })).toBe(true)
  expect(await isLeft()).toBe(false)
  photos.unsent = ['a']
  await addToDraft('survey:LANDSLIP', 'history:t', { fields: {}, here: ['a'] })
  expect(await isLeft()).toBe(true)
  // The user has deleted the photo.
  photos.unsent = []
  // The input still names 'a', but the filter empties `here`, so the existing draft is removed.
  await addToDraft('survey:LANDSLIP', 'history:t', { fields: {}, here: ['a'] })
  expect(await isLeft()).toBe(false)
})

test("if the phone database can't be read, `addToDraft` keeps the photos of the draft", async () => {
  photos.unsent = undefined
  await addToDraft('survey:LANDSLIP', 'history:t', { fields: { VILLAGE: '新村' }, here: ['a'] })
  expect(await kept.get('draft:1:survey:LANDSLIP:history:t')).toMatchObject({ here: ['a'] })
})

test('if the phone is full, `addToDraft` returns false', async () => {
  // Only the next `set` fails; later calls reach the real method again.
  vi.spyOn(kept, 'set').mockResolvedValueOnce(false)
  expect(await addToDraft('survey:LANDSLIP', 'history:t', { fields: { VILLAGE: '新村' } })).toBe(false)
})

test('a record keeps its draft if the hazard side sends another id of the user while the drafts are read', async () => {
  await kept.set('draft:1:patrol:task', { fields: { REMARK: '裂缝' } })
  // Not awaited: the storage keys are built with id '1' before the id changes. The draft has no
  // `CODE`, so only its key can identify it.
  const search = findDraftsOfRecord('patrol', ['task', 'earlier'], ({ CODE }) => CODE === 'P1')
  user.id = 'hazard1'
  expect(await search).toHaveLength(1)
})
