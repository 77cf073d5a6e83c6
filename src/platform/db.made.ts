import { storage } from './storage'

const MADE = 'databaseMade'
/**
 * Until the database was open once on this phone there is nothing in it, and its first copy may take minutes to arrive:
 * nobody needs to wait for it to know that.
 */
export const wasMade = (): boolean => storage.get(MADE) === true
export const noteMade = () => storage.set(MADE, true)
