/*
 * Codes of hazard points that the server has and the phone does not: the user has chosen the code online, or has
 * deleted the point from the phone. Without them, the phone would propose the same code for the next point that is
 * added offline.
 */
import { kept } from '@/platform/kept'

// Phones have stored keys with this name, so it can't change.
const PREFIX = 'chosenCode:'

export const rememberCode = (code: string): Promise<boolean> => kept.setShort(PREFIX + code, 1)
/** Returns the codes that begin with `start`, each with a prefix. */
export const rememberedCodes = (start: string): Promise<string[]> => kept.keys(PREFIX + start)
