/*
 * Uploads files and assigns them to their saved record without a page, for example after a restart of the app. The
 * argument `messages` decides whether the user notices:
 *
 * |                           | with `messages`                          | without: a retry in the background |
 * | ------------------------- | ---------------------------------------- | ---------------------------------- |
 * | after a failure           | may ask the user, then begins to retry   | tries again after the next pause   |
 * | files that the phone lost | are removed, and the user is told        | wait for the next start of the app |
 *
 * For each record, `resumeUploads` runs these steps:
 *
 * 1. It selects the stored lists that no upload has reserved, and reserves them. Nothing may be awaited in between:
 *    otherwise two calls at the same time would upload the same files.
 * 2. `mergeLists`: each save has stored its own list. Now the first list gets all files.
 * 3. `assignPendingAttachments` uploads the first list, and shortens it. Then all lists are released.
 */
import { isFileMissing, showMissingFilesMessage } from '@/common/script/missingFiles'
import { createRetrier, UPLOAD_PAUSES } from '@/common/script/retryUntilDone'
import { session } from '@/common/script/session'
import { kept } from '@/platform/kept'
import type { Messages } from '@/platform/types'
import { useAttachments, type PendingAttachment } from './attachments'
import {
  isAnyUploadRunning,
  isUploading,
  readPendingAttachments,
  reserveList,
  SAVE_SEPARATOR,
  storageKeyOf,
  userKeyPrefix,
  storePendingAttachments,
} from './pendingLists'

/** `undefined`: a retry in the background, which neither asks nor tells the user anything. */
type MessagesUnlessRetry = Messages | undefined

/** Merges several stored lists into the first one, and returns the files. */
async function mergeLists([firstKey = '', ...otherKeys]: string[]): Promise<PendingAttachment[]> {
  const firstList = await readPendingAttachments(firstKey)
  if (!otherKeys.length) return firstList
  const merged = [...firstList, ...(await Promise.all(otherKeys.map(readPendingAttachments))).flat()]
  // If the phone is too full to store the merged list, the other lists are merged next time.
  if (!(await kept.set(firstKey, merged))) return firstList
  await Promise.all(otherKeys.map(kept.remove))
  return merged
}

/**
 * Removes the files that the phone has lost from a stored list, and tells the user about them in one message. Returns
 * the other files.
 */
async function dropLostFiles(
  key: string,
  stored: PendingAttachment[],
  messages: Messages,
): Promise<PendingAttachment[]> {
  const isLost = await Promise.all(
    stored.map(async ({ fileKey, kept: path }) => !fileKey && (!path || isFileMissing(path))),
  )
  const lostFiles = stored.filter((_, n) => isLost[n])
  if (!lostFiles.length) return stored
  const remaining = stored.filter((_, n) => !isLost[n])
  if (await storePendingAttachments(key, remaining)) showMissingFilesMessage(messages, lostFiles)
  return remaining
}

/**
 * Continues the uploads of one record. `storageKeys`: the keys of its stored lists. `isSameUser`: whether the user is
 * still the one who has saved the record. Returns `false` if a file has to be tried again.
 */
async function resumeRecord(
  recordKey: string,
  storageKeys: string[],
  { messages, canAsk, isSameUser }: { messages: MessagesUnlessRetry; canAsk: boolean; isSameUser: () => boolean },
): Promise<boolean> {
  const releaseLists = storageKeys.map((key) => reserveList(key))
  const [firstKey = ''] = storageKeys
  const stored = await mergeLists(storageKeys)
  let pending = isSameUser() ? stored : []
  if (messages) pending = await dropLostFiles(firstKey, pending, messages)
  const isDone = !pending.length || (await assignPendingAttachments(pending, recordKey, messages, firstKey, canAsk))
  for (const releaseList of releaseLists) releaseList()
  return isDone
}

/**
 * Continues the uploads that were postponed, or interrupted when the app was closed. If the user postpones the files of
 * one record, the app still tries the files of the other records, but does not ask the user again. Returns `false` if a
 * file has to be tried again.
 */
export async function resumeUploads(messages?: MessagesUnlessRetry): Promise<boolean> {
  const userPrefix = userKeyPrefix()
  const isSameUser = () => userPrefix === userKeyPrefix()
  const recordKeyIn = (storageKey: string) => storageKey.slice(userPrefix.length).split(SAVE_SEPARATOR)[0]!
  const allKeys = await kept.keys(userPrefix)
  // Don't ask the user while another upload is running: that upload asks about its own failures.
  let canAsk = !isAnyUploadRunning()
  let isDone = true
  for (const recordKey of new Set(allKeys.map(recordKeyIn))) {
    const storageKeys = allKeys.filter((key) => recordKeyIn(key) === recordKey && !isUploading(key))
    if (await resumeRecord(recordKey, storageKeys, { messages, canAsk, isSameUser })) continue
    isDone = false
    canAsk = false
  }
  return isDone
}

const retrier = createRetrier(async (tries) => {
  if (session.mode !== 'online' || !session.isOpen()) return 'done'
  // The first call follows an upload that has just failed, so it only begins the first pause.
  if (!tries) return 'left'
  return (await resumeUploads()) ? 'done' : 'left'
}, UPLOAD_PAUSES)
/** Uploads postponed files after growing pauses. Call this when the user has postponed files. */
export const retryPostponedUploads = retrier.runAgain

/**
 * Assigns pending files to a saved record. By default, all calls for one record use the same storage key: if a file is
 * passed twice, it is still stored only once. `canAsk`: whether the user is asked to retry after a failure. Returns
 * `false` if a file is still pending.
 */
export async function assignPendingAttachments(
  pending: PendingAttachment[],
  recordKey: string,
  messages: MessagesUnlessRetry,
  storageKey = storageKeyOf(recordKey),
  canAsk = true,
): Promise<boolean> {
  const isRetry = !messages
  const media = useAttachments(undefined, messages ?? { toast: () => {} }, isRetry ? 'nobody' : 'anyPage')
  media.resume(pending)
  const isDone = await media.assign([recordKey], { storageKey, canAsk: canAsk && !isRetry })
  if (!isDone && !isRetry) void retryPostponedUploads()
  return isDone
}
