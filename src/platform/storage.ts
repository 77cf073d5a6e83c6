import type { KeyValue } from './types'

const PREFIX = 'app:'

/** The app's key-value store: JSON under a prefix, since framed web pages keep plain keys of the same names. */
export const storage: KeyValue = {
  get(key) {
    const text = localStorage.getItem(PREFIX + key)
    if (text === null) return ''
    try {
      return JSON.parse(text)
    } catch {
      return ''
    }
  },
  set(key, v) {
    localStorage.setItem(PREFIX + key, JSON.stringify(v ?? ''))
  },
  remove(key) {
    localStorage.removeItem(PREFIX + key)
  },
}
