/*
 * Thumbnails of photos on a server, which offers only originals. They are cached: lists then need neither the network
 * nor the original.
 */
import { makeQueue } from '../queue'
import { makeThumbnail } from './thumbnails'

const CACHE_NAME = 'photos'
/** About 20 MB. The oldest thumbnails are deleted first. */
const MAX_COPIES = 500
/** A photo below this size needs no thumbnail. */
const SMALL_ENOUGH_BYTES = 50_000
/** After this time the next download starts, even if this one has not ended. */
const DOWNLOAD_TIMEOUT_MS = 10_000

const enqueue = makeQueue(DOWNLOAD_TIMEOUT_MS)

async function addToCache(cache: Cache, address: string, small: Blob): Promise<void> {
  await cache.put(address, new Response(small))
  for (const old of (await cache.keys()).slice(0, -MAX_COPIES)) await cache.delete(old)
}

/**
 * The thumbnail of a photo on the server; `undefined` if none can be made. `stop` cancels when the photo is scrolled
 * out of sight: mobile data costs money.
 */
export async function serverThumbnail(
  address: string,
  fetched: (address: string, stop?: AbortSignal) => Promise<Blob | undefined>,
  stop?: AbortSignal,
): Promise<Blob | undefined> {
  try {
    // Open the cache before the download: a sign-out deletes it, together with what is still written to it.
    const cache = await caches.open(CACHE_NAME)
    const cached = async () => (await cache.match(address))?.blob()
    const make = async () => {
      if (stop?.aborted) return undefined
      // Another list entry may have loaded the same photo while this one waited in the queue.
      const alreadyCached = await cached()
      if (alreadyCached) return alreadyCached
      const original = await fetched(address, stop)
      if (!original) return undefined
      const isSmallEnough = original.type.startsWith('image/') && original.size < SMALL_ENOUGH_BYTES
      const small = (await makeThumbnail(original)) ?? (isSmallEnough ? original : undefined)
      // When the phone is full, the thumbnail is shown without being cached.
      if (small) await addToCache(cache, address, small).catch(() => undefined)
      return small
    }
    return (await cached()) ?? (await enqueue(make))
  } catch {
    return undefined
  }
}

/** Deletes all cached thumbnails, at sign-out: they show what the previous user has seen. */
export const clearServerThumbnails = () => caches.delete(CACHE_NAME).catch(() => false)
