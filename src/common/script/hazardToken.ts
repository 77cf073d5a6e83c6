import { session } from './session'

/** Token for calls to the hazard back-end; '' if the user is not signed in there. */
export const hazardToken = (): string => session.hazardCredentials().token ?? ''
