/* Thumbnails of photos on a server that has only the originals. They are cached, so that lists can show them
   without the network. */
import { makeQueue } from '../queue'
import { makeThumbnail } from './thumbnails'

const CACHE_NAME = 'photos'
/** This limits the cache to about 20 MB. The oldest thumbnails are deleted first. */
const MAX_COPIES = 500
/** If no thumbnail can be made of a photo below this size, lists show the photo itself. */
const SMALL_ENOUGH_BYTES = 50_000
/** After this time the next download starts, even if the current download has not ended. */
const DOWNLOAD_TIMEOUT_MS = 10_000

const enqueue = makeQueue(DOWNLOAD_TIMEOUT_MS)

async function addToCache(cache: Cache, address: string, small: Blob): Promise<void> {
  await cache.put(address, new Response(small))
  for (const old of (await cache.keys()).slice(0, -MAX_COPIES)) await cache.delete(old)
}

/**
 * Returns the thumbnail of a photo on the server. If no thumbnail can be made, returns the photo itself if it is small,
 * otherwise `undefined`. `stop` cancels the download when the photo is scrolled off the screen, because mobile data
 * costs money.
 */
export async function thumbnailOfServerPhoto(
  address: string,
  download: (address: string, stop?: AbortSignal) => Promise<Blob | undefined>,
  stop?: AbortSignal,
): Promise<Blob | undefined> {
  try {
    // Open the cache before the download. If the user signs out meanwhile, this cache is deleted together with what is
    // still written to it.
    const cache = await caches.open(CACHE_NAME)
    const cached = async () => (await cache.match(address))?.blob()
    const make = async () => {
      if (stop?.aborted) return undefined
      // Check the cache again, because another list entry may have loaded the same photo meanwhile.
      const alreadyCached = await cached()
      if (alreadyCached) return alreadyCached
      const original = await download(address, stop)
      if (!original) return undefined
      const isSmallEnough = original.type.startsWith('image/') && original.size < SMALL_ENOUGH_BYTES
      const small = (await makeThumbnail(original)) ?? (isSmallEnough ? original : undefined)
      // When the phone is full, show the thumbnail without caching it.
      if (small) await addToCache(cache, address, small).catch(() => undefined)
      return small
    }
    return (await cached()) ?? (await enqueue(make))
  } catch {
    return undefined
  }
}

/** Deletes all cached thumbnails at sign-out, because they show photos that the previous user has seen. */
export const clearServerThumbnails = () => caches.delete(CACHE_NAME).catch(() => false)
