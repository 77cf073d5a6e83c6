/* A full phone for unit tests. For browser tests, use `refuseToKeep` in `tests/forms.ts`. */
import { vi } from 'vitest'

/**
 * Makes every write to the key-value store fail. `isFallbackFull`: the fallback for short values refuses them, too.
 * Returns a function that makes room again.
 */
export function fillPhone(isFallbackFull = false): () => void {
  const refuse = () => {
    throw new DOMException('No room', 'QuotaExceededError')
  }
  const items = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: isFallbackFull ? refuse : (key: string, text: string) => void items.set(key, text),
  })
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(refuse)
  return () => put.mockRestore()
}
