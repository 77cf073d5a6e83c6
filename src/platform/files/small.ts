/*
 * Lists draw photos from small copies: the original of a phone's camera takes 48 MB of memory when it is drawn, and a
 * cheap phone closes an app with thirty of them.
 */
import { makeQueue } from '../queue'
import { directory, placeOf } from './folders'
import { shrink } from './shrink'

const LONGEST_SIDE = 400
const SHORTEST_SIDE = 300
/** Beside the app's own folder under the same path, where nobody who lists files meets them. */
const SMALL = 'small'

interface Copy {
  address: Promise<string>
}
const copies = new Map<string, Copy>()
/** One after the other: a phone has not the memory to open thirty originals at once. */
const inTurn = makeQueue()
export const smallCopy = (original: Blob, wanted = () => true) =>
  inTurn(() => (wanted() ? shrink(original, 0.8, LONGEST_SIDE, SHORTEST_SIDE) : undefined))

async function stored(path: string, since: number): Promise<Blob | undefined> {
  const { folder, name } = placeOf(path)!
  try {
    const copy = await (await (await directory([SMALL, ...folder])).getFileHandle(name)).getFile()
    // An older one shows what stood under this path before.
    return copy.size && copy.lastModified >= since ? copy : undefined
  } catch {
    return undefined
  }
}

/** Address of the small copy, which is made when it is first asked for; none when it would not be smaller. */
export function smallOf(
  path: string,
  read: (path: string) => Promise<File | undefined>,
  store: (folder: string[], name: string, data: Blob) => Promise<void>,
): Promise<string> {
  const known = copies.get(path)
  if (known) return known.address
  const wanted = () => copies.get(path) === copy
  const find = async () => {
    const original = await read(path)
    if (!original) return undefined
    const lasts = path.startsWith('_doc/')
    const before = lasts ? await stored(path, original.lastModified) : undefined
    if (before) return before
    const small = await smallCopy(original, wanted)
    const { folder, name } = placeOf(path)!
    // A full phone shows it all the same, and makes it again next time.
    if (small && lasts && wanted()) await store([SMALL, ...folder], name, small).catch(() => undefined)
    // Removed meanwhile.
    if (lasts && !copies.has(path)) await removeSmall(path)
    return small
  }
  const copy: Copy = {
    address: Promise.resolve()
      .then(find)
      .then(
        (small) => (small && wanted() ? URL.createObjectURL(small) : ''),
        () => '',
      ),
  }
  copies.set(path, copy)
  return copy.address
}

/** Another file stands there now; the same for all files of a folder. */
export function forgetSmall(path: string): void {
  for (const [known, { address }] of copies)
    if (known === path || known.startsWith(`${path}/`)) {
      copies.delete(known)
      void address.then((given) => given && URL.revokeObjectURL(given))
    }
}

export async function removeSmall(path: string): Promise<void> {
  forgetSmall(path)
  const { folder, name } = placeOf(path)!
  if (folder[0] === 'tmp') return
  await directory([SMALL, ...folder])
    .then((at) => at.removeEntry(name, { recursive: true }))
    .catch(() => undefined)
}
