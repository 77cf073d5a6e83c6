import { storage } from './storage'

const MADE = 'databaseMade'
/**
 * Until the database was open once on this phone there is nothing in it, and its first copy may take minutes to arrive:
 * nobody needs to wait for it to know that.
 */
export const wasMade = (): Promise<boolean> => (made ??= look())
let made: Promise<boolean> | undefined

/** A file of its own says so, too: browsers write their storage late, and a sudden end takes the last moments of it. */
async function look(): Promise<boolean> {
  if (storage.get(MADE) === true) return true
  try {
    const root = await navigator.storage.getDirectory()
    await root.getFileHandle(MADE)
    return true
  } catch {
    return false
  }
}
export async function noteMade(): Promise<void> {
  made = Promise.resolve(true)
  if (storage.get(MADE) === true) return
  try {
    const root = await navigator.storage.getDirectory()
    await root.getFileHandle(MADE, { create: true })
  } catch {
    // The app's own store says it as well.
  }
  storage.set(MADE, true)
}

/** What is typed into forms before that moment, so that it isn't lost with the app. */
const EARLY = 'draftsBeforeDatabase'
export const early = {
  get: (key: string): unknown => storage.get(EARLY)?.[key],
  /** Without a value it is forgotten. Other things than drafts are only looked for by the database itself. */
  set(key: string, value?: unknown): void {
    const all = storage.get(EARLY) || {}
    if (!key.startsWith('draft:') || (value === undefined && !(key in all))) return
    try {
      storage.set(EARLY, { ...all, [key]: value })
    } catch {
      // No room: the database will have it.
    }
  },
}
