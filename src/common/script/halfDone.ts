/* What was left half done holds names and numbers: the next person must not find them. */
import { kept } from '@/platform/kept'

/** Typed into a page that a sudden end of the app has closed. */
export const TYPED = 'typed:'
/** On its way to the face check. */
export const REGISTRATION = 'registration'

export const forgetRegistration = () => kept.remove(REGISTRATION)
/** Of the person with these ids; what a colleague has typed on this phone waits for him. */
export const forgetHalfDone = (ids: string[]) =>
  Promise.all([forgetRegistration(), ...ids.map((id) => kept.clear(`${TYPED}${id}:`))])

/*
 * A sign-out in one window clears what its person has left half done, while another one still shows his words. That one
 * starts anew at once: its words cross over in the window itself, or the clearing might come after them.
 */
const HERE = 'typedHere:'
export function keepHere(key: string, typed: unknown): void {
  try {
    sessionStorage.setItem(HERE + key, JSON.stringify(typed))
  } catch {
    // No room: they are gone with the page.
  }
}
/** The window has started anew. */
export function takeOverHere(): void {
  for (const name of Object.keys(sessionStorage).filter((name) => name.startsWith(HERE))) {
    void kept.set(name.slice(HERE.length), JSON.parse(sessionStorage.getItem(name)!))
    sessionStorage.removeItem(name)
  }
}
