/* Clears unfinished input at sign-out: it holds names and numbers that the next user must not see. */
import { kept } from '@/platform/kept'

/** Prefix of the keys under which `keepInput` stores what was typed into a page. */
export const INPUT_KEY_PREFIX = 'typed:'
/** Storage key of a registration that waits for the face check. */
export const REGISTRATION_KEY = 'registration'

export const clearRegistration = () => kept.remove(REGISTRATION_KEY)
/**
 * Clears an unfinished registration, and the unfinished input of one user, who can have several ids. The input of other
 * users of this phone stays.
 */
export const clearUnfinishedInput = (ids: string[]) =>
  Promise.all([clearRegistration(), ...ids.map((id) => kept.clear(`${INPUT_KEY_PREFIX}${id}:`))])

/* When the user signs out in one window, their unfinished input is cleared, but another window may still show it.
   The other window then reloads immediately, and passes its input on in `sessionStorage`. It can't use `kept`, which
   is being cleared. */
const WINDOW_PREFIX = 'typedHere:'
export function keepForReload(key: string, input: unknown): void {
  try {
    sessionStorage.setItem(WINDOW_PREFIX + key, JSON.stringify(input))
  } catch {
    // Storage is full: the input is lost with the page.
  }
}
/** Moves the input that `keepForReload` has stored back to `kept`. */
export function restoreAfterReload(): void {
  for (const name of Object.keys(sessionStorage).filter((name) => name.startsWith(WINDOW_PREFIX))) {
    void kept.set(name.slice(WINDOW_PREFIX.length), JSON.parse(sessionStorage.getItem(name)!))
    sessionStorage.removeItem(name)
  }
}
