/*
 * Assigns the files of `attachments.ts` to the saved records. If a save has created several records, a page can call
 * `assign` once for each of them. Each call runs these steps, from step 2 on for each record:
 *
 * 1. It chooses the added files that no save has taken yet.
 * 2. `reserveList`, `storeList`: the phone stores a list of the files. Until step 7, only this upload changes the list.
 * 3. `take`: the next save leaves these files out. This is a microtask, so that first all calls for the same save choose
 *    the files.
 * 4. `sendToRecord` uploads and assigns the files. After a failure, the user can repeat this step.
 * 5. After a success, only files that were left out stay in the list, such as those that are too large.
 * 6. After a failure, the list stays for `resumeUploads.ts`. But if a file is neither on the phone nor on the server,
 *    the list is deleted, and the next save takes the files.
 * 7. `releaseList`: forms and `resumeUploads.ts` read the stored list again.
 */
import { constructionentry } from '@/common/script/constructionentry'
import { retryAttachmentsQuestion, retryUntilSent } from '@/common/script/retryUntilSent'
import { createUserNotifier } from '@/common/script/sessionExpired'
import type { Attachment, PendingAttachment } from './attachments'
import { credentials, toMediaBindingDto } from './mediaServer'
import {
  deleteUnneededPhoneCopies,
  isAttachmentRemoved,
  noteOutcome,
  newStorageKey,
  reserveList,
  storeAtEachChange,
  storePendingAttachments,
} from './pendingLists'

/**
 * Question to the user after a failed upload, if each file is on the phone or on the media server. They can choose
 * "later" without losing a file: the app uploads the files when it is online again.
 */
const LATER_QUESTION = { text: '内容已保存到服务器。附件保留在手机上，有网络后会自动上传。', cancel: '稍后上传' }

/** The part of `useAttachments` that is needed to assign files to a record. */
interface AttachmentList {
  /** Returns the files that were added and not deleted since, in upload order. */
  getAdded(): Attachment[]
  /** `bussinessGuid` of each file that the user has deleted from the record. Each `assign` repeats all deletions. */
  deletedGuids: string[]
  /** Whether this is a retry in the background. */
  isRetry: boolean
  isUploadable(file: Attachment): boolean
  /** Waits for the running uploads, then tries the failed ones of these files once more. */
  finishUploads(getFiles: () => Attachment[]): Promise<void>
  toPendingAttachments(list: Attachment[]): PendingAttachment[]
  /** Removes a file from the page and from the phone. */
  discard(file: Attachment): Promise<void>
  showToast(text: string): void
}
export interface AssignOptions {
  /** Selects the files to assign. Default: all. */
  only?: (file: PendingAttachment) => boolean
  /** Storage key for the list of files that are not assigned yet. Default: a new key for each record. */
  storageKey?: string
  /** Whether the app asks the user to retry if files could not be uploaded or assigned. Default: yes. */
  canAsk?: boolean
}

/** Creates the functions that assign the attachments of one record after a save. */
export function createAttachmentAssigner(attachments: AttachmentList) {
  const { getAdded, deletedGuids, isRetry, isUploadable } = attachments
  /** A promise for each message about a file that is too large. It resolves when the user has read the message. */
  const openMessages: Promise<unknown>[] = []
  const showAnywhere = createUserNotifier()
  function showTooLarge(file: Attachment) {
    const text = `文件超过服务器允许的大小：${file.name}`
    // After a save the user may have left the page. So show the message on any page, until the user has read it.
    if (file.takenBy)
      openMessages.push(showAnywhere(text, true).then((hasRead) => (hasRead ? attachments.discard(file) : undefined)))
    else attachments.showToast(text)
  }

  /**
   * Assigns the added files to saved records. Also repeats the user's deletions. Returns `false` if a file or a
   * deletion is still pending. If a file is too large, the promise resolves only after the user has read the message
   * about it.
   */
  async function assign(recordKeys: string[], options: AssignOptions = {}): Promise<boolean> {
    const { only = () => true, storageKey, canAsk = true } = options
    const chosen = getAdded().filter((file) => !file.takenBy && only(file))
    if (!chosen.length && !deletedGuids.length) return true
    // Take the files after the last call for the same save: see `getAddBusinessInfoAll` of `mediaDetail.vue`. If they
    // were taken earlier, or if anything was awaited before this line, some of the records would get no files.
    queueMicrotask(() => take(chosen))
    const results = recordKeys.map((key) => assignToRecord(key, chosen, storageKey ?? newStorageKey(key), canAsk))
    return (await Promise.all(results)).every(Boolean)
  }

  function take(chosen: Attachment[]) {
    const tooLarge = chosen.filter((file) => file.state === 'refused' && !file.takenBy)
    for (const file of chosen) file.takenBy ??= 'save'
    // The record was saved without these files. So far only a toast has said so: now show a message that the user has to
    // confirm.
    tooLarge.forEach(showTooLarge)
  }

  /** Steps 2 and 4 to 7 for one record. `storageKey`: key of the stored list. */
  async function assignToRecord(recordKey: string, chosen: Attachment[], storageKey: string, canAsk: boolean) {
    let unfinished = chosen
    /** The files of the stored list: the unfinished ones that the user has not deleted. */
    const remaining = () => unfinished.filter((file) => getAdded().includes(file) && !isAttachmentRemoved(file))
    const uploadable = () => remaining().filter(isUploadable)
    /** Whether the upload can continue after a restart: each file is on the phone or on the media server. */
    const canContinueLater = () => uploadable().length > 0 && uploadable().every((file) => file.kept || file.fileKey)
    const storeList = () => storePendingAttachments(storageKey, attachments.toPendingAttachments(remaining()))
    const stopStoring = storeAtEachChange(storeList)
    const releaseList = reserveList(storageKey, chosen)
    void storeList()
    const send = () => sendToRecord(recordKey, uploadable, storageKey)
    const done = await (canAsk
      ? retryUntilSent(send, () => (canContinueLater() ? LATER_QUESTION : retryAttachmentsQuestion()))
      : send())
    // Keep refused files in the stored list until the user has read about them. A retry leaves that to the next start.
    if (done) unfinished = unfinished.filter((file) => !isUploadable(file))
    await storeList()
    await Promise.all(openMessages)
    stopStoring()
    const isGivenUp = !done && !isRetry && !canContinueLater()
    if (isGivenUp) {
      await storePendingAttachments(storageKey, [])
      for (const file of chosen) file.takenBy = undefined
    }
    // Don't change the stored list after this line.
    releaseList()
    return done
  }

  /**
   * Tries once to upload the files that are not on the server yet, and to assign all of them to the record. Returns
   * `false` if anything is still pending. `uploadable` is called again after each request, because the user can delete
   * files meanwhile. Files that are too large ('refused') are not uploadable.
   *
   * | `state`   | `fileKey` | the file                                     | this function                            |
   * | --------- | --------- | -------------------------------------------- | ---------------------------------------- |
   * | 'sending' | any       | is being uploaded                            | waits, then acts as in a line below      |
   * | 'failed'  | no        | is not uploaded                              | uploads it once more*                    |
   * | 'failed'  | yes       | is uploaded, but its server record is unread | reads the record again*, and assigns it  |
   * | undefined | yes       | is uploaded                                  | assigns it                               |
   *
   * *: a retry in the background leaves this out, because it tries each file only once.
   */
  async function sendToRecord(recordKey: string, uploadable: () => Attachment[], storageKey: string): Promise<boolean> {
    const isFinished = () => !uploadable().length && !deletedGuids.length
    await attachments.finishUploads(uploadable)
    if (isFinished()) return true
    const uploaded = uploadable().filter(({ fileKey }) => fileKey)
    if (!uploaded.length && !deletedGuids.length) return false
    const auth = credentials(isRetry)
    const assignments = uploaded.map((file) => toAssignment(file, recordKey))
    const assignment = await constructionentry.getAddBusinessInfoAll(auth, assignments)
    for (const file of uploaded) noteOutcome(file, assignment.refused)
    // After a failure, nothing is left to do if the user has deleted all files during the request.
    if (!assignment.success) return isFinished()
    for (const file of uploaded) file.isAssigned = true
    await deleteUnneededPhoneCopies(uploaded, storageKey)
    const update = await constructionentry.getUpdataSaveMedia(auth, toUpdate(uploaded, recordKey))
    for (const file of uploaded) noteOutcome(file, update.refused)
    return update.success && uploadable().every((file) => uploaded.includes(file))
  }
  const toAssignment = (file: Attachment, recordKey: string) => toMediaBindingDto(file.fileKey!, file.node, recordKey)
  /**
   * Returns the body of the call that follows the assignment. It repeats the user's deletions, and lists the files that
   * the server was still converting after their upload.
   */
  function toUpdate(uploaded: Attachment[], recordKey: string) {
    // The user may have deleted a file while the server was assigning it, also in a form that was opened after the save.
    const deletedMeanwhile = uploaded.filter(isAttachmentRemoved)
    const guids = [...deletedGuids, ...deletedMeanwhile.map(({ bussinessGuid }) => bussinessGuid)].filter(Boolean)
    const converting = uploaded.filter((file) => file.imgBS === 'new' && !deletedMeanwhile.includes(file))
    return {
      deleteData: [...new Set(guids)].join(','),
      // Here the media server expects '' in place of `null` as `guid`.
      addData: converting.map((file) => ({ ...toAssignment(file, recordKey), guid: '' })),
    }
  }

  return { assign, showTooLarge }
}
