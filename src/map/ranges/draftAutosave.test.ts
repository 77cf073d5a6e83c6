import 'fake-indexeddb/auto'
import { beforeEach, expect, test } from 'vitest'
import { kept } from '@/platform/kept'
import { createDraftAutosave, type RangeDraft } from './draftAutosave'

const draft = (...names: string[]): RangeDraft | undefined =>
  names.length
    ? { LAYERID: '1', online: true, shapes: names.map((id) => ({ of: -1, shape: { id } as never })), sent: [] }
    : undefined
const names = (of: RangeDraft | undefined) => of?.shapes.map(({ shape }) => (shape as unknown as { id: string }).id)

/**
 * Opens the page again, like after a restart of the app. `drawn`: shapes that are on the map at the start of this
 * visit.
 */
async function visit(...drawn: string[]) {
  const drafts = createDraftAutosave(
    'place',
    () => draft(...drawn),
    () => draft(...drawn),
    () => {},
  )
  return { drafts, offered: names(await drafts.read()), draw: (name: string) => (drawn.push(name), drafts.storeNow()) }
}
beforeEach(() => kept.clear(''))

test('until the user has restored or discarded an earlier draft, new shapes do not overwrite it', async () => {
  const first = await visit()
  await first.drafts.replaceEarlierDraft()
  await first.draw('old')

  const second = await visit()
  expect(second.offered).toEqual(['old'])
  await second.draw('new')
  const third = await visit()
  expect(third.offered).toEqual(['old', 'new'])

  // Before the user has decided about the earlier draft, `drop` discards only the shapes of this visit.
  await third.draw('newer')
  await third.drafts.discard()
  const fourth = await visit('old', 'new')
  expect(fourth.offered).toEqual(['old', 'new'])
  await fourth.drafts.replaceEarlierDraft()
  expect((await visit()).offered).toEqual(['old', 'new'])
  await fourth.drafts.discard()
  expect((await visit()).offered).toBeUndefined()
})
