/*
 * Thumbnails of photos on the phone, for lists. Drawing an original from a phone's camera takes 48 MB of memory, and a
 * cheap phone closes an app that shows thirty of them.
 */
import { makeQueue } from '../queue'
import { openFolder, parsePath } from './paths'
import { compressPhoto } from './compressPhoto'

const LONGEST_SIDE = 400
const SHORTEST_SIDE = 300
/**
 * Folder for the thumbnails, in which each has the same path as its photo. It is not inside `_doc`, because a list of
 * the app's files must not contain thumbnails.
 */
const FOLDER = 'small'

interface Thumbnail {
  /** The object URL; '' if there is none. */
  address: Promise<string>
}
/** The thumbnails that are shown or being made, by the path of the photo. */
const thumbnails = new Map<string, Thumbnail>()
/** Make one thumbnail at a time, because a phone lacks the memory to decode thirty originals at once. */
const enqueue = makeQueue()
export const makeThumbnail = (original: Blob, isNeeded = () => true) =>
  enqueue(() => (isNeeded() ? compressPhoto(original, 0.8, LONGEST_SIDE, SHORTEST_SIDE) : undefined))

async function readStored(path: string, since: number): Promise<Blob | undefined> {
  const { folder, name } = parsePath(path)!
  try {
    const stored = await (await (await openFolder([FOLDER, ...folder])).getFileHandle(name)).getFile()
    // Ignore a thumbnail that is older than its original: it shows an earlier file with the same path.
    return stored.size && stored.lastModified >= since ? stored : undefined
  } catch {
    return undefined
  }
}

/**
 * Returns the object URL of a photo's thumbnail, and makes the thumbnail at the first call; '' if none can be made, or
 * if it would not be smaller than the original.
 */
export function thumbnailUrl(
  path: string,
  read: (path: string) => Promise<File | undefined>,
  store: (folder: string[], name: string, data: Blob) => Promise<void>,
): Promise<string> {
  const existing = thumbnails.get(path)
  if (existing) return existing.address
  // While the thumbnail is being made, its photo can be removed or replaced. `thumbnails` then has no entry for the
  // path, or the entry of the new photo.
  const isNeeded = () => thumbnails.get(path) === thumbnail
  const findOrMake = async () => {
    const original = await read(path)
    if (!original) return undefined
    const isPermanent = path.startsWith('_doc/')
    const stored = isPermanent ? await readStored(path, original.lastModified) : undefined
    if (stored) return stored
    const small = await makeThumbnail(original, isNeeded)
    const { folder, name } = parsePath(path)!
    // When the phone is full, show the thumbnail without storing it. After a restart, the app makes the thumbnail
    // again.
    if (small && isPermanent && isNeeded()) await store([FOLDER, ...folder], name, small).catch(() => undefined)
    // Delete the new thumbnail if the photo was removed meanwhile.
    if (isPermanent && !thumbnails.has(path)) await deleteThumbnail(path)
    return small
  }
  const thumbnail: Thumbnail = {
    // Begin only after this function has ended: `isNeeded` looks for the entry that is added below.
    address: Promise.resolve()
      .then(findOrMake)
      .then(
        (small) => (small && isNeeded() ? URL.createObjectURL(small) : ''),
        () => '',
      ),
  }
  thumbnails.set(path, thumbnail)
  return thumbnail.address
}

/**
 * Revokes the object URL of a thumbnail after its photo was replaced or removed. For a folder, does this for all its
 * files.
 */
export function revokeThumbnailUrl(path: string): void {
  for (const [key, { address }] of thumbnails)
    if (key === path || key.startsWith(`${path}/`)) {
      thumbnails.delete(key)
      void address.then((url) => url && URL.revokeObjectURL(url))
    }
}

export async function deleteThumbnail(path: string): Promise<void> {
  revokeThumbnailUrl(path)
  const { folder, name } = parsePath(path)!
  if (folder[0] === 'tmp') return
  await openFolder([FOLDER, ...folder])
    .then((at) => at.removeEntry(name, { recursive: true }))
    .catch(() => undefined)
}
