/* What was left half done holds names and numbers: the next person must not find them. */
import { kept } from '@/platform/kept'

/** Typed into a page that a sudden end of the app has closed. */
export const TYPED = 'typed:'
/** On its way to the face check. */
export const REGISTRATION = 'registration'

export const forgetRegistration = () => kept.remove(REGISTRATION)
export const forgetHalfDone = () => Promise.all([forgetRegistration(), kept.clear(TYPED)])
