/*
 * Files of one record on the media server. A file is uploaded as soon as the user adds it, but does not belong to the
 * record yet. After the record is saved, `assign` adds it to the record on the server: see `assignAttachments.ts`.
 * The user may have left the page by then, so nothing here depends on the component. Until everything has succeeded,
 * `pendingLists.ts` stores the files, so that `resumeUploads.ts` can continue after a restart of the app.
 *
 * The user can save the record before, during or after the upload. So the status of a file has independent parts:
 *
 * | part              | question                                   | changed by                                    |
 * | ----------------- | ------------------------------------------ | --------------------------------------------- |
 * | `state`           | How does the upload go?                    | `enqueue`, `upload`                           |
 * | `fileKey`         | Does the media server have the file?       | `upload`                                      |
 * | `takenBy`         | Who assigns the file to a saved record?    | `assignAttachments.ts`, `attachmentGroups.ts` |
 * | `isAssigned`      | Has the server assigned it to a record?    | `assignAttachments.ts`                        |
 * | `isRefused(file)` | Do retries in the background leave it out? | `noteOutcome` after each request              |
 */
import { constructionentry } from '@/common/script/constructionentry'
import { files } from '@/platform/files'
import { usePage } from '@/platform/pages'
import { makeQueue } from '@/platform/queue'
import type { LocalFile, Messages } from '@/platform/types'
import { createAttachmentAssigner } from './assignAttachments'
import { createAttachmentGroups, readServerRecord, toLocalAttachment, toLocalFile } from './attachmentGroups'
import { credentials, uploadFile } from './mediaServer'
import {
  deletePhoneCopy,
  describeUploads,
  isRefused,
  isSameFile,
  noteOutcome,
  removeFromLists,
  storeActiveLists,
  userKeyPrefix,
} from './pendingLists'

export interface Attachment {
  id: number
  /** Web address, or path of the file on the phone. */
  imgsrc: string
  name: string
  ext: string
  /** The server's key for deleting the file from its record; '' until the server has returned this key. */
  bussinessGuid: string
  /**
   * Origin of the file. 'old': loaded with the record. 'new': uploaded here, and not yet converted by the server. '':
   * not uploaded yet, or already converted.
   */
  imgBS: 'old' | 'new' | ''
  /** Key of the file's group on the server; '' until the groups are loaded. */
  node: string
  /** The file that the user has chosen. `undefined`: the attachment was loaded with the record. */
  local?: LocalFile
  /** Path of a copy on the phone that survives a restart of the app. */
  kept?: string
  /** Name of the group that the file was added to. */
  group?: string
  /** The media server's key of the file, once it is uploaded. */
  fileKey?: string
  /**
   * 'failed': the upload failed, or the file is uploaded and its server record could not be read. `assign` includes
   * both. 'refused': the file is too large for the server.
   */
  state?: 'sending' | 'failed' | 'refused'
  percent?: number
  /**
   * Who assigns the file to its saved record. `undefined`: no save has taken the file yet, so the next save takes it.
   * 'save': the save that has taken it. 'laterUpload': the user has postponed the upload, so `resumeUploads.ts` does it.
   */
  takenBy?: 'save' | 'laterUpload'
  /** Whether the server has assigned the file to a record since the user added it. */
  isAssigned?: boolean
}
/**
 * What the phone stores about a file that is not assigned to a record yet. The file is on the server (`fileKey`), on
 * the phone (`kept`), or both. Phones have stored these fields, so their names can't change.
 */
export type PendingAttachment = Pick<Attachment, 'node' | 'group' | 'name' | 'ext' | 'fileKey' | 'kept'>
export interface Group {
  nodeID: string
  nodeName: string
  files: Attachment[]
}

const TOAST_AT_TOP = { at: 'top', ms: 2000 } as const
/**
 * Who sees what happens to the files.
 * 'page': a page shows them, and a message reports each failed upload.
 * 'anyPage': no page shows them. After the upload, one question on any page covers all failures.
 * 'nobody': a retry in the background. It tries each file once, and neither asks nor tells the user anything.
 */
export type Audience = 'page' | 'anyPage' | 'nobody'

/**
 * Loads, uploads and deletes the files of one record. `onChanged` is called when the pending files change, so that the
 * page can store them. With `onChanged`, each new file is also copied into the app's storage and survives a restart.
 */
export function useAttachments(
  onChanged?: () => void,
  page: Pick<Messages, 'toast'> = usePage(),
  audience: Audience = 'page',
) {
  const isRetry = audience === 'nobody'
  const showFailure = () => {
    if (audience === 'page') page.toast('上传失败！', TOAST_AT_TOP)
  }
  /** Files that were added here, in upload order. Reloading the groups doesn't change this list. */
  let added: Attachment[] = []
  /**
   * `bussinessGuid` of each file that the user has deleted from the record. The list is never emptied, so every later
   * `assign` repeats these deletions, even if there is no file to assign.
   */
  const deletedGuids: string[] = []
  const shown = createAttachmentGroups({ getAdded: () => added, isRetry })
  const userPrefix = userKeyPrefix()
  /** Whether a save or a retry tries to send the file. A retry stops if another user has signed in. */
  const isUploadable = (file: Attachment) =>
    file.state !== 'refused' && !(isRetry && (isRefused(file) || userKeyPrefix() !== userPrefix))
  const { assign, showTooLarge } = createAttachmentAssigner({
    getAdded: () => added,
    deletedGuids,
    isRetry,
    isUploadable,
    finishUploads,
    toPendingAttachments,
    discard,
    showToast: (text) => page.toast(text, TOAST_AT_TOP),
  })

  // ---- adding and uploading
  /** Files are uploaded one after the other: on a weak network, parallel uploads would all fail. */
  const runInTurn = makeQueue()
  const enqueue = (file: Attachment) => {
    file.state = 'sending'
    file.percent = 0
    return runInTurn(() => added.includes(file) && isUploadable(file) && upload(file))
  }
  /** Waits for the running uploads, then tries the failed ones of these files once more. */
  async function finishUploads(getFiles: () => Attachment[]): Promise<void> {
    await runInTurn(() => undefined)
    if (isRetry) return
    for (const file of getFiles()) if (file.state === 'failed') await enqueue(file)
    // If the save has created several records, the call for another record may be uploading some of these files. Else
    // don't wait: the user may have added a large video for the next record.
    if (getFiles().some(({ state }) => state === 'sending')) await runInTurn(() => undefined)
  }

  /** Uploads one file and reads its server record. A retry repeats only the steps that failed. */
  async function upload(file: Attachment): Promise<boolean> {
    file.state = 'sending'
    file.percent = 0
    if (!file.node) await shown.reload()
    if (!file.node) {
      file.state = 'failed'
      return false
    }
    if (!file.fileKey) {
      // Prefer the copy: an iPhone in the background can lose the chosen file.
      const source = { ...file.local!, path: file.kept || file.local!.path }
      const outcome = await uploadFile(source, file.node, (percent) => (file.percent = percent))
      // Without a valid sign-in, each retry would send the file in vain. The next sign-in tries all files again.
      noteOutcome(file, outcome.refused || outcome.unauthorized)
      if (!outcome.key) {
        file.state = outcome.tooLarge ? 'refused' : 'failed'
        file.percent = 0
        if (outcome.tooLarge && !isRetry) showTooLarge(file)
        else showFailure()
        return false
      }
      file.fileKey = outcome.key
      onChanged?.()
      storeActiveLists()
    }
    const isRead = await readServerRecord(file, isRetry)
    file.state = isRead ? undefined : 'failed'
    if (!isRead) showFailure()
    return isRead
  }
  async function keepCopy(file: Attachment) {
    // Upload the file even if the phone is too full to keep a copy.
    const copy = await files.keep(file.local!, 'waiting').catch(() => undefined)
    file.kept = copy?.path
    if (!added.includes(file) || file.isAssigned) return deletePhoneCopy(file)
    onChanged!()
    storeActiveLists()
  }

  /** Adds a file from the phone. */
  function addLocal(local: LocalFile, pending: PendingAttachment): Attachment {
    const file = toLocalAttachment(local, pending)
    added.push(file)
    shown.add(file)
    return file
  }
  /**
   * Adds and uploads files that the user has chosen. `node`: key of their group. Resolves when the phone has copied the
   * files, even if that failed.
   */
  async function add(node: string, chosen: LocalFile[]): Promise<true> {
    const copies = chosen.map((local) => {
      const file = addLocal(local, { node, name: local.name, ext: local.ext.toLowerCase() })
      const copy = onChanged && keepCopy(file)
      void enqueue(file)
      return copy
    })
    await Promise.all(copies)
    return true
  }

  // ---- deleting
  async function remove(chosen: Attachment) {
    // While the user was asked, the list may have been read again.
    const file = shown.files().find((one) => one.id === chosen.id || isSameFile(one, chosen)) ?? chosen
    const showOutcome = (isDeleted: boolean) =>
      page.toast(isDeleted ? '删除成功！' : '删除失败！', { at: 'top', ms: 2001 })
    if (!file.bussinessGuid) {
      // A save may have assigned the file already. Then only the server can delete it.
      const mayBeAssigned = !!file.fileKey && (!added.includes(file) || !!file.takenBy)
      if (!mayBeAssigned) return discard(file)
      if (!(await readServerRecord(file, isRetry))) return showOutcome(false)
    }
    deletedGuids.push(file.bussinessGuid)
    const reply = await constructionentry.getremovemedia(credentials(), file.bussinessGuid)
    showOutcome(reply.success)
    if (!reply.success) return
    shown.noteDeleted(file)
    await discard(file)
  }
  /** Removes a file from the page and from the phone. */
  async function discard(file: Attachment) {
    added = added.filter((f) => f !== file)
    shown.remove(file)
    onChanged?.()
    await removeFromLists(file)
    deletePhoneCopy(file)
  }

  // ---- pending files, as a draft or a list on the phone stores them
  /** Returns the pending files that no save has taken yet. */
  const pendingFiles = () => toPendingAttachments(added.filter(({ takenBy }) => !takenBy))
  function toPendingAttachments(list: Attachment[]): PendingAttachment[] {
    return list.map(({ node, group, name, ext, fileKey, kept }) => {
      const groupName = shown.groups.value.find(({ nodeID }) => nodeID === node)?.nodeName ?? group
      return { node, name, ext, fileKey, kept, group: groupName }
    })
  }
  /** Adds the files that were pending when the app was closed, and uploads them. */
  function resume(pending: PendingAttachment[]) {
    for (const file of pending) {
      if (!file.kept && !file.fileKey) continue
      // Skip a file that was already added: the restored page state and the draft can both contain it.
      if (added.some((one) => isSameFile(one, file))) continue
      void enqueue(addLocal(toLocalFile(file), file))
    }
  }

  return {
    groups: shown.groups,
    failed: shown.failed,
    load: shown.load,
    add,
    remove,
    assign,
    pendingFiles,
    resume,
    retry: (file: Attachment) => (added.includes(file) ? enqueue(file) : shown.reload()),
    isWaiting: shown.isWaiting,
    /** Returns a text that changes when an earlier save of this record begins or ends to send files. */
    uploadsOfEarlierSaves: (recordKey: string) => describeUploads(recordKey, added),
  }
}
