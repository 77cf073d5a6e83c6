import 'fake-indexeddb/auto'
import { expect, test, vi } from 'vitest'
import { kept } from '@/platform/kept'
import type { Messages, Row } from '@/platform/types'
import { bindLeft, useAttachments } from './attachments'

const line = vi.hoisted(() => ({ isGood: false, asked: 0, bound: [] as string[] }))
vi.mock('@/common/script/session', () => ({ session: { userId: () => '12' } }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('@/platform/pages', () => ({ usePage: () => undefined }))
vi.mock('@/platform/files', () => ({
  files: { keep: async (file: Row) => ({ path: `_doc/${file.name}` }), remove: async () => true },
}))
vi.mock('@/platform/messages', () => ({
  messages: { loading: () => () => {}, dialog: async () => (line.asked++, 'cancel') },
}))
vi.mock('./mediaServer', () => ({
  credentials: () => ({}),
  groupFor: () => undefined,
  uploadFile: async ({ name }: Row) => (line.isGood ? { key: name } : {}),
  bindingOf: (file: string, _: string, owner: string) => `${owner} ${file}`,
}))
vi.mock('@/common/script/constructionentry', () => {
  const done = async () => ({ success: line.isGood })
  return {
    constructionentry: {
      GetMediaInfo: async () => ({ success: true, data: { bussinessGuid: 'b', isComplete: 1 } }),
      getAddBusinessInfoAll: async (_: unknown, bindings: string[]) => (line.bound.push(...bindings), done()),
      getUpdataSaveMedia: done,
    },
  }
})

test('each photo of a record waits for a better network, whatever is saved after it, and its person is asked once', async () => {
  const says = { toast: () => {} } as unknown as Messages
  const photo = (name: string) => ({ path: `tmp/${name}`, name, ext: 'jpg', type: '', size: 1 })
  async function save(owner: string, name: string) {
    const { add, bind } = useAttachments(() => {}, says)
    add('n', [photo(name)])
    await bind(owner)
  }
  // An earlier build had one note for a record.
  await kept.set('binding:12:a', [{ node: 'n', name: '0', ext: 'jpg', kept: '_doc/0' }])
  for (const name of ['1', '2']) await save('a', name)
  line.asked = 0
  // The network comes while the app starts.
  await Promise.all([bindLeft(says), bindLeft(says)])
  expect(line.asked).toBe(1)
  await save('b', '3')

  line.isGood = true
  // A save that gets through leaves the others alone.
  await save('a', '4')
  expect(line.bound).toEqual(['a 4'])
  await bindLeft(says)
  expect(line.bound.sort()).toEqual(['a 0', 'a 1', 'a 2', 'a 4', 'b 3'])
  expect(await kept.keys()).toEqual([])
})
