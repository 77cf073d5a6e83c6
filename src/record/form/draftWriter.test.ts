import 'fake-indexeddb/auto'
import { expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import { fillPhone } from '@/platform/kept.full'
import { createDraftWriter } from './draftWriter'

vi.mock('@/common/script/session', () => ({ session: { userId: () => '1' } }))

test('if a form gets another draft key on a full phone, its draft stays under the earlier key until the record is saved', async () => {
  let input: string | undefined = 'typed'
  const currentDraft = () => (input ? { fields: { NAME: input } } : undefined)
  const writer = createDraftWriter('survey', currentDraft)
  await writer.start('online', '')
  await writer.writeNow()
  const makeRoom = fillPhone()
  await writer.moveTo('offline', '')
  expect(await kept.keys()).toEqual(['draft:1:survey:online'])
  expect(writer.isStorageFull(), 'the latest input is stored').toBe(false)
  input = 'typed later'
  await writer.writeNow()
  expect(writer.isStorageFull()).toBe(true)

  makeRoom()
  await writer.writeNow()
  expect(await kept.get('draft:1:survey:online')).toEqual({ fields: { NAME: 'typed later' } })
  await writer.moveTo('offline', '')
  expect(await kept.keys()).toEqual(['draft:1:survey:offline'])
  input = undefined
  await writer.writeNow()
  expect(await kept.keys()).toEqual([])
})
