import { promisifyRequest } from 'idb-keyval'
import { openStore } from './openStore'
import { makeQueue } from './queue'
import type { SecretStore } from './types'

const store = openStore('secret')
/** Runs one write after the other, because `store` may repeat a write. */
const queue = makeQueue()
const write = (change: (store: IDBObjectStore) => void) =>
  queue(() =>
    store('readwrite', (store) => {
      change(store)
      return promisifyRequest(store.transaction)
    }),
  )
const read = (...keys: string[]) =>
  store('readonly', (store) => Promise.all(keys.map((key) => promisifyRequest<unknown>(store.get(key)))))

interface Encrypted {
  iv: Uint8Array<ArrayBuffer>
  data: ArrayBuffer
}

/**
 * Stores one text encrypted. The key can't be exported from the browser, but a foreign script in our own pages could
 * still decrypt the text.
 */
export const secret: SecretStore = {
  async keep(text, of) {
    const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
    const iv = crypto.getRandomValues(new Uint8Array(12))
    const data = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, new TextEncoder().encode(text))
    await write((store) => {
      store.put(key, 'key')
      store.put({ iv, data } satisfies Encrypted, 'text')
      store.put(of, 'of')
    })
  },
  async read() {
    try {
      const [key, encrypted] = await read('key', 'text')
      if (!key || !encrypted) return ''
      const { iv, data } = encrypted as Encrypted
      return new TextDecoder().decode(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key as CryptoKey, data))
    } catch {
      return ''
    }
  },
  owner: async () => (await read('of').catch(() => []))[0] as string | undefined,
  remove: () => write((store) => store.clear()),
}
