/*
 * Plays successive visits to the page over one fake IndexedDB, each with its own `rangeDraft` on
 * the same key. A visit sees earlier shapes only through what was stored.
 */
import 'fake-indexeddb/auto'
import { beforeEach, expect, test } from 'vitest'
import { kept } from '@/platform/kept'
import { rangeDraft, type Draft } from './rangeDraft'

const draft = (...names: string[]): Draft | undefined =>
  names.length
    ? { LAYERID: '1', online: true, shapes: names.map((id) => ({ of: -1, shape: { id } as never })), sent: [] }
    : undefined
const names = (of: Draft | undefined) => of?.shapes.map(({ shape }) => (shape as unknown as { id: string }).id)

/** One visit, in which the shapes are drawn; what is not kept by its end is lost. */
async function visit(...drawn: string[]) {
  // Both callbacks read the same `drawn` array, so a shape pushed later is in the next write.
  const it = rangeDraft(
    'place',
    () => draft(...drawn),
    () => draft(...drawn),
    () => {},
  )
  // `last()` must come before `draw`: until it has run, `keepNow` writes nothing.
  return { it, left: names(await it.last()), draw: (name: string) => (drawn.push(name), it.keepNow()) }
}
beforeEach(() => kept.clear(''))

test('what is drawn before the answer about an earlier draft is kept beside it, whatever ends the visit', async () => {
  const first = await visit()
  await first.it.answered()
  await first.draw('old')

  const second = await visit()
  expect(second.left).toEqual(['old'])
  await second.draw('new')
  const third = await visit()
  expect(third.left).toEqual(['old', 'new'])

  // Given up are only the shapes of this visit.
  await third.draw('newer')
  // The draft beside shrinks from new and newer to new; old is in the main draft, untouched.
  await third.it.drop()
  // Starts with the restored shapes, because `answered` overwrites the main draft with this
  // visit's shapes.
  const fourth = await visit('old', 'new')
  expect(fourth.left).toEqual(['old', 'new'])
  await fourth.it.answered()
  expect((await visit()).left).toEqual(['old', 'new'])
  await fourth.it.drop()
  expect((await visit()).left).toBeUndefined()
})
