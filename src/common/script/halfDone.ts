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
