/* Lists of files that belong to a saved record, but are not assigned to it on the server yet. Each save stores its own
   list on the phone, so that the app can continue the upload after a restart. */
import { session } from '@/common/script/session'
import { NewGuid } from '@/core/ids'
import { files } from '@/platform/files'
import { kept } from '@/platform/kept'
import type { PendingAttachment } from './attachments'

/** Keep this text and `SAVE_SEPARATOR`: phones have stored lists under such keys. */
const KEY_PREFIX = 'binding:'
/** In a storage key, separates the record key from the random id of a save. */
export const SAVE_SEPARATOR = ':note:'
/** All storage keys of the current user begin with this text. */
export const userKeyPrefix = () => `${KEY_PREFIX}${session.userId()}:`
export const storageKeyOf = (recordKey: string) => userKeyPrefix() + recordKey
export const newStorageKey = (recordKey: string) => storageKeyOf(recordKey) + SAVE_SEPARATOR + NewGuid()

export const readPendingAttachments = async (key: string) => (await kept.get<PendingAttachment[]>(key)) ?? []
export const storePendingAttachments = (key: string, list: PendingAttachment[]) =>
  list.length ? kept.setShort(key, list) : kept.remove(key)

/** Storage keys of the running uploads. Only the upload itself changes its list. */
export const activeListKeys = new Set<string>()
/** For each running upload, a function that stores its current list. */
export const activeListWriters = new Set<() => void>()
export const storeActiveLists = () => activeListWriters.forEach((write) => write())

/**
 * Files that were removed since the app started: the user has deleted them, or has read that they are too large. A
 * running upload must not assign them to a record.
 */
const removedFiles: PendingAttachment[] = []
export const isAttachmentRemoved = ({ kept: path, fileKey }: PendingAttachment) =>
  removedFiles.some((one) => (!!path && one.kept === path) || (!!fileKey && one.fileKey === fileKey))

/** After the user has deleted a file, or has read that it is too large, removes it from all lists. */
export async function removeFromLists(file: PendingAttachment): Promise<void> {
  removedFiles.push(file)
  storeActiveLists()
  for (const key of await kept.keys(KEY_PREFIX)) {
    const list = await readPendingAttachments(key)
    const remaining = list.filter((one) => !isAttachmentRemoved(one))
    if (remaining.length < list.length && !activeListKeys.has(key)) await storePendingAttachments(key, remaining)
  }
}

export const deletePhoneCopy = ({ kept: path }: PendingAttachment) => void (path && files.remove(path))
/**
 * Deletes the phone's copies of files that the server has. One save can create several records with the same files, so
 * a copy stays while the list of another record still needs it. `ownKey`: storage key of the list that is finished.
 */
export async function deleteUnneededPhoneCopies(uploaded: PendingAttachment[], ownKey: string): Promise<void> {
  const otherKeys = (await kept.keys(KEY_PREFIX)).filter((key) => key !== ownKey)
  const notUploaded = (await Promise.all(otherKeys.map(readPendingAttachments)))
    .flat()
    .filter(({ fileKey }) => !fileKey)
  for (const file of uploaded) if (!notUploaded.some((one) => one.kept === file.kept)) deletePhoneCopy(file)
}
