/*
 * Codes of hazard points that the server has or may have, and the phone does not: the user has chosen the code online,
 * has opened the map to draw ranges for the point, or has deleted it from the phone. Without them, the phone would
 * propose the same code for the next point that is added offline.
 */
import { kept } from '@/platform/kept'
import { findNewPoint } from './offline/samePoint'

// Phones have stored keys with this name, so it can't change.
const PREFIX = 'chosenCode:'

export const rememberCode = (code: string): Promise<boolean> => kept.setShort(PREFIX + code, 1)
/** Remembers the code of a point, except a new point: its code can be free again after the user has deleted the point. */
export async function rememberCodeOnServer(code: string): Promise<void> {
  if (code && !(await findNewPoint(code))) await rememberCode(code)
}
/** Returns the codes that begin with `start`. */
export const rememberedCodes = async (start: string): Promise<string[]> =>
  (await kept.keys(PREFIX + start)).map((key) => key.slice(PREFIX.length))
