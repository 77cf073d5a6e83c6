/* Lists of files that belong to a saved record, but are not assigned to it on the server yet. Each save stores its own
   list on the phone, so that the app can continue the upload after a restart. */
import { shallowReactive } from 'vue'
import { findPendingFiles, settledFileCount } from '@/common/script/outbox'
import { session } from '@/common/script/session'
import { NewGuid } from '@/core/ids'
import { files } from '@/platform/files'
import { kept } from '@/platform/kept'
import type { Attachment, PendingAttachment } from './attachments'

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

/** Returns the number of files that are not assigned to their records yet. Several records can have the same file. */
export async function countPendingAttachments(): Promise<number> {
  const lists = await Promise.all((await kept.keys(userKeyPrefix())).map(readPendingAttachments))
  return new Set(lists.flat().map(({ kept: path, fileKey }) => path ?? fileKey)).size
}

// ---- running uploads
/** The files of each running upload, by the storage key of their list. */
const activeLists = shallowReactive(new Map<string, Attachment[]>())
export const isUploading = (storageKey: string) => activeLists.has(storageKey)
export const isAnyUploadRunning = () => activeLists.size > 0
/**
 * Reserves a stored list for an upload, and returns a function that ends this. Meanwhile, only this upload changes the
 * list on the phone, and forms show `files` in its place.
 */
export function reserveList(storageKey: string, files: Attachment[] = []): () => void {
  activeLists.set(storageKey, files)
  return () => activeLists.delete(storageKey)
}

/** For each running upload, a function that stores its current list. */
const activeListWriters = new Set<() => unknown>()
/** Calls `storeList` after each change of a file, until the returned function is called. */
export function storeAtEachChange(storeList: () => unknown): () => void {
  activeListWriters.add(storeList)
  return () => activeListWriters.delete(storeList)
}
/** Call this after a file was uploaded, copied or removed. */
export const storeActiveLists = () => activeListWriters.forEach((storeList) => storeList())

// ---- files that an upload leaves out
/**
 * Files that were removed since the app started: the user has deleted them, or has read that they are too large. A
 * running upload must not assign them to a record.
 */
const removedFiles: PendingAttachment[] = []
export const isSameFile = (one: PendingAttachment, other: PendingAttachment): boolean =>
  one === other || (!!one.kept && one.kept === other.kept) || (!!one.fileKey && one.fileKey === other.fileKey)
export const isAttachmentRemoved = (file: PendingAttachment) => removedFiles.some((one) => isSameFile(one, file))
/** Files that the server has refused at the latest attempt. Retries leave them out until the app starts again. */
let refusedFiles: PendingAttachment[] = []
export function noteOutcome(file: PendingAttachment, wasRefused = false): void {
  refusedFiles = refusedFiles.filter((one) => !isSameFile(one, file))
  if (wasRefused) refusedFiles.push(file)
}
export const isRefused = (file: PendingAttachment) => refusedFiles.some((one) => isSameFile(one, file))

/** After the user has deleted a file, or has read that it is too large, removes it from all lists. */
export async function removeFromLists(file: PendingAttachment): Promise<void> {
  removedFiles.push(file)
  storeActiveLists()
  for (const key of await kept.keys(KEY_PREFIX)) {
    const list = await readPendingAttachments(key)
    const remaining = list.filter((one) => !isAttachmentRemoved(one))
    if (remaining.length < list.length && !isUploading(key)) await storePendingAttachments(key, remaining)
  }
}

// ---- the files that wait for a record
const isListOf = (recordKey: string, key: string) =>
  (key + SAVE_SEPARATOR).startsWith(storageKeyOf(recordKey) + SAVE_SEPARATOR)
/**
 * Returns a text that changes whenever an upload for this record begins or ends, or the outbox has uploaded a file. It
 * ignores uploads with one of the files `own`.
 */
export const describeUploads = (recordKey: string, own: Attachment[]): string =>
  [...activeLists]
    .filter(([key, list]) => isListOf(recordKey, key) && !list.some((file) => own.includes(file)))
    .map(([key, list]) => `${key} ${list.length}`)
    .join() + settledFileCount.value
/**
 * Returns the files that wait for this record: those of running uploads, those that a later upload will send, and those
 * in the outbox.
 */
export async function findWaitingFiles(recordKey: string): Promise<(Attachment | PendingAttachment)[]> {
  const running = [...activeLists].filter(([key, list]) => isListOf(recordKey, key) && list.length)
  const runningKeys = running.map(([key]) => key)
  const keys = (await kept.keys(storageKeyOf(recordKey))).filter((key) => isListOf(recordKey, key))
  const stored = await Promise.all(keys.filter((key) => !runningKeys.includes(key)).map(readPendingAttachments))
  const inOutbox = await findPendingFiles(recordKey)
  const photos = inOutbox.map(({ path, name, ext }) => ({ name, ext, kept: path, node: '', group: '照片' }))
  // `resumeUploads` may just be merging the lists. Then two of them contain the same file.
  return [...running.flatMap(([, list]) => list), ...stored.flat(), ...photos].filter(
    (file, n, all) => !isAttachmentRemoved(file) && all.findIndex((one) => isSameFile(one, file)) === n,
  )
}

// ---- the phone's copies of the files
export function deletePhoneCopy({ kept: path }: PendingAttachment): void {
  if (path) void files.remove(path)
}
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
