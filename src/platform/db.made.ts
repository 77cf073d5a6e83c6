import { storage } from './storage'

const MADE = 'databaseMade'
/**
 * Until the database was open once on this phone there is nothing in it, and its first copy may take minutes to arrive:
 * nobody needs to wait for it to know that.
 */
export const wasMade = (): boolean => storage.get(MADE) === true
export const noteMade = () => storage.set(MADE, true)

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
