import 'fake-indexeddb/auto'
import { expect, test, vi } from 'vitest'
import type { Row } from '@/platform/types'
import { post, waitingFiles } from './outbox'

const sent = vi.hoisted(() => [] as string[])
const web = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => web.get(key) ?? null,
  setItem: (key: string, text: string) => web.set(key, text),
})
vi.mock('./session', () => ({ session: { mode: 'online', userId: () => '12' } }))
vi.mock('./hazardToken', () => ({ hazardToken: () => 't' }))
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: {} }))
vi.mock('@/platform/messages', () => ({ messages: {} }))
vi.mock('@/platform/files', () => ({
  files: {
    remove: async () => true,
    async upload(_: string, { name }: Row, { Guid }: Row) {
      sent.push(`${name} of ${Guid}`)
      return { statusCode: 200, data: {} }
    },
  },
}))

test('the photos of a saved record go up, also when they have taken the last room of the phone', async () => {
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('No room', 'QuotaExceededError')
  })
  const photo = (name: string) => ({ path: `_doc/waiting/${name}`, name, ext: 'jpg' })
  await post(['1', '2'].map((name) => ({ file: photo(name), owner: 'a', moduleId: '', typeCode: '' })))
  await vi.waitFor(() => expect(sent).toEqual(['1 of a', '2 of a']))
  full.mockRestore()
  await vi.waitFor(async () => expect(await waitingFiles()).toBe(0))
})
