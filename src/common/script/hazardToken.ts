import { session } from './session'

/** Token of the hazard side for its calls; '' without a hazard sign-in. */
export const hazardToken = (): string => session.hazardCredentials().token ?? ''
