import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import { draftsOf, isDrafted } from './draft'

const photos = vi.hoisted(() => ({ unsent: 0 }))
vi.mock('@/common/script/session', () => ({ session: { userId: () => '1' } }))
vi.mock('@/components/m-video/localMedia', () => ({ unsentMedia: async () => Array(photos.unsent).fill({}) }))
beforeEach(() => kept.clear(''))

// A list does not hand in what is drafted.
test('a draft is left for another record only while there is something in it', async () => {
  const { offerTo } = draftsOf('survey:LANDSLIP', () => undefined)
  const isLeft = () => isDrafted(['survey:'], 't')
  const keptUnder = 'patrol:t'

  expect(await offerTo('history:t', { fields: {}, keptUnder })).toBe(true)
  expect(await isLeft()).toBe(false)
  photos.unsent = 1
  await offerTo('history:t', { fields: {}, keptUnder })
  expect(await isLeft()).toBe(true)
  // He has deleted the photo again.
  photos.unsent = 0
  await offerTo('history:t', { fields: {}, keptUnder })
  expect(await isLeft()).toBe(false)
})

test('what found no room for another record is told', async () => {
  vi.spyOn(kept, 'set').mockResolvedValueOnce(false)
  const { offerTo } = draftsOf('survey:LANDSLIP', () => undefined)
  expect(await offerTo('history:t', { fields: { VILLAGE: '新村' } })).toBe(false)
})
