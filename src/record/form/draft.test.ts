import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import type { Row } from '@/platform/types'
import { draftsOf, isDrafted } from './draft'

const photos = vi.hoisted(() => ({ unsent: [] as string[] }))
vi.mock('@/common/script/session', () => ({ session: { userId: () => '1' } }))
vi.mock('@/components/m-video/localMedia', () => ({
  liesAt: ({ path }: Row) => path,
  unsentAt: async (places: string[] = []) =>
    places.filter((path) => photos.unsent.includes(path)).map((path) => ({ path })),
}))
beforeEach(() => kept.clear(''))

// A list does not hand in what is drafted.
test('a draft is left for another record only while there is something in it', async () => {
  const { offerTo } = draftsOf('survey:LANDSLIP', () => undefined)
  const isLeft = () => isDrafted(['survey:'], 't')

  expect(await offerTo('history:t', { fields: {}, here: ['a'] })).toBe(true)
  expect(await isLeft()).toBe(false)
  photos.unsent = ['a']
  await offerTo('history:t', { fields: {}, here: ['a'] })
  expect(await isLeft()).toBe(true)
  // He has deleted the photo again.
  photos.unsent = []
  await offerTo('history:t', { fields: {}, here: ['a'] })
  expect(await isLeft()).toBe(false)
})

test('what found no room for another record is told', async () => {
  vi.spyOn(kept, 'set').mockResolvedValueOnce(false)
  const { offerTo } = draftsOf('survey:LANDSLIP', () => undefined)
  expect(await offerTo('history:t', { fields: { VILLAGE: '新村' } })).toBe(false)
})
