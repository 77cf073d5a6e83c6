/* Clears unfinished input at sign-out, because it contains names and numbers that the next user must not see. */
import { kept } from '@/platform/kept'

/** Prefix of the keys under which `keepInput` stores what was typed into a page. */
export const INPUT_KEY_PREFIX = 'typed:'
/** Storage key of a registration that waits for the face check. */
export const REGISTRATION_KEY = 'registration'

// `remove` would keep a registration that could not be read.
export const clearRegistration = () => kept.clear(REGISTRATION_KEY)
/**
 * Clears an unfinished registration, and the unfinished input of one user, who can have several ids. The input of other
 * users of this phone stays.
 */
export const clearUnfinishedInput = (ids: string[]) =>
  Promise.all([clearRegistration(), ...ids.map((id) => kept.clear(`${INPUT_KEY_PREFIX}${id}:`))])

/*
 * When the user signs out in one window, their input is deleted from `kept`, and all other windows reload. A window
 * with unfinished input stores this input in `sessionStorage` before it reloads, and moves it to `kept` afterwards. The
 * user finds the input again after their next sign-in.
 */
const WINDOW_PREFIX = 'typedHere:'
export function keepInputForReload(key: string, input: unknown): void {
  try {
    sessionStorage.setItem(WINDOW_PREFIX + key, JSON.stringify(input))
  } catch {
    // Storage is full. The input is lost when the window reloads.
  }
}
/** Moves the input that `keepInputForReload` has stored back to `kept`. */
export function restoreInputAfterReload(): void {
  for (const name of Object.keys(sessionStorage).filter((name) => name.startsWith(WINDOW_PREFIX))) {
    void kept.set(name.slice(WINDOW_PREFIX.length), JSON.parse(sessionStorage.getItem(name)!))
    sessionStorage.removeItem(name)
  }
}
