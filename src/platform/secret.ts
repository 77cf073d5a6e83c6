import { createStore, delMany, get, getMany, setMany } from 'idb-keyval'
import type { Secret } from './types'

const store = createStore('secret', 'kept')

interface Kept {
  iv: Uint8Array<ArrayBuffer>
  data: ArrayBuffer
}

/**
 * One text that must not lie open in the app's storage. The key that enciphers it cannot be taken out of the browser.
 * It does not withstand a foreign script on our own pages.
 */
export const secret: Secret = {
  async keep(text, of) {
    const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
    const iv = crypto.getRandomValues(new Uint8Array(12))
    const data = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, new TextEncoder().encode(text))
    await setMany(
      [
        ['key', key],
        ['text', { iv, data } satisfies Kept],
        ['of', of],
      ],
      store,
    )
  },
  async read() {
    try {
      const [key, kept] = await getMany<unknown>(['key', 'text'], store)
      if (!key || !kept) return ''
      const { iv, data } = kept as Kept
      return new TextDecoder().decode(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key as CryptoKey, data))
    } catch {
      return ''
    }
  },
  owner: () => get<string>('of', store).catch(() => undefined),
  remove: () => delMany(['key', 'text', 'of'], store),
}
