import { createStore, delMany, get, getMany, setMany } from 'idb-keyval'
import type { SecretStore } from './types'

const store = createStore('secret', 'kept')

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
    await setMany(
      [
        ['key', key],
        ['text', { iv, data } satisfies Encrypted],
        ['of', of],
      ],
      store,
    )
  },
  async read() {
    try {
      const [key, encrypted] = await getMany<unknown>(['key', 'text'], store)
      if (!key || !encrypted) return ''
      const { iv, data } = encrypted as Encrypted
      return new TextDecoder().decode(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key as CryptoKey, data))
    } catch {
      return ''
    }
  },
  owner: () => get<string>('of', store).catch(() => undefined),
  remove: () => delMany(['key', 'text', 'of'], store),
}
