/* Clears unfinished input at sign-out: it holds names and numbers that the next user must not see. */
import { kept } from '@/platform/kept'

/** Key prefix of input that was typed into a page. It is restored after the phone has closed the app. */
export const INPUT_KEY_PREFIX = 'typed:'
/** Key of a registration that waits for the face check. */
export const REGISTRATION_KEY = 'registration'

export const clearRegistration = () => kept.remove(REGISTRATION_KEY)
/** Clears the unfinished input of the user with these ids. Input of other users of this phone stays. */
export const clearUnfinishedInput = (ids: string[]) =>
  Promise.all([clearRegistration(), ...ids.map((id) => kept.clear(`${INPUT_KEY_PREFIX}${id}:`))])

/*
 * Signing out in one window clears the user's unfinished input while another window may still show it. The other window
 * reloads at once. It passes its input on in `sessionStorage`, since the sign-out could still clear what it writes to
 * `kept`.
 */
const WINDOW_PREFIX = 'typedHere:'
export function keepForReload(key: string, input: unknown): void {
  try {
    sessionStorage.setItem(WINDOW_PREFIX + key, JSON.stringify(input))
  } catch {
    // Storage is full: the input is lost with the page.
  }
}
/** Restores the input after such a reload. */
export function restoreAfterReload(): void {
  for (const name of Object.keys(sessionStorage).filter((name) => name.startsWith(WINDOW_PREFIX))) {
    void kept.set(name.slice(WINDOW_PREFIX.length), JSON.parse(sessionStorage.getItem(name)!))
    sessionStorage.removeItem(name)
  }
}
