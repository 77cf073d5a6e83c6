import type { KeyValueStore } from './types'

const PREFIX = 'app:'

/**
 * The app's small key-value store: JSON in localStorage. The prefix keeps its keys apart from those of framed web
 * pages.
 */
export const storage: KeyValueStore = {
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

/** Whether the browser's settings forbid the app to store anything. */
export function isStorageDenied(): boolean {
  try {
    return !localStorage || !sessionStorage
  } catch {
    return true
  }
}

export const STORAGE_FULL_MESSAGE = '手机存储空间不足，请清理后重试'
export const isStorageFull = (error: unknown): boolean =>
  error instanceof DOMException && error.name === 'QuotaExceededError'
