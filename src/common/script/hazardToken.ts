import { session } from './session'

/** What a call of the hazard side is signed with; '' without a hazard sign-in. */
export const hazardToken = (): string => session.hazard().token ?? ''
