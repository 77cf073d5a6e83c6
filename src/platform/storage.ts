import type { KeyValue } from './types'

const PREFIX = 'app:'

/** The app's key-value store: JSON under a prefix, since framed web pages keep plain keys of the same names. */
export const storage: KeyValue = {
  get(key) {
    try {
      return JSON.parse(localStorage.getItem(PREFIX + key) ?? '""')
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

/** The person, or whoever looks after the phone, has forbidden it. */
export function isStoreDenied(): boolean {
  try {
    return !localStorage || !sessionStorage
  } catch {
    return true
  }
}

export const STORE_FULL = '手机存储空间不足，请清理后重试'
export const isStoreFull = (error: unknown): boolean =>
  error instanceof DOMException && error.name === 'QuotaExceededError'
