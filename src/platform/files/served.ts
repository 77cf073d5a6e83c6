/* Small copies of photos that lie on a server, which has only originals. They are kept: the next look needs neither
   the network nor the original. */
import { makeQueue } from '../queue'
import { smallCopy } from './small'

const STORE = 'photos'
/** About 20 MB of them; those that were made first go first. */
const MOST = 500
/** A picture below this needs no copy. */
const LIGHT = 50_000
/** One that does not come holds up the others no longer. */
const PATIENCE = 10_000

const inTurn = makeQueue(PATIENCE)

async function keep(store: Cache, address: string, small: Blob): Promise<void> {
  await store.put(address, new Response(small))
  for (const old of (await store.keys()).slice(0, -MOST)) await store.delete(old)
}

/**
 * The small copy; nothing where none can be made. `stop`: the tile is out of sight, so nobody pays for photos that he
 * has scrolled past.
 */
export async function smallOfServed(
  address: string,
  fetched: (address: string, stop?: AbortSignal) => Promise<Blob | undefined>,
  stop?: AbortSignal,
): Promise<Blob | undefined> {
  try {
    // Opened before anything is fetched: what comes after a sign-out goes with the store.
    const store = await caches.open(STORE)
    const kept = async () => (await store.match(address))?.blob()
    const make = async () => {
      if (stop?.aborted) return undefined
      // Another tile may have asked for the same one.
      const before = await kept()
      if (before) return before
      const original = await fetched(address, stop)
      if (!original) return undefined
      const light = original.type.startsWith('image/') && original.size < LIGHT
      const small = (await smallCopy(original)) ?? (light ? original : undefined)
      // A full phone shows it all the same.
      if (small) await keep(store, address, small).catch(() => undefined)
      return small
    }
    return (await kept()) ?? (await inTurn(make))
  } catch {
    return undefined
  }
}

/** They show what the person who was signed in has seen. */
export const forgetServed = () => caches.delete(STORE).catch(() => false)
