/* Files of one record on the media server. A file is uploaded as soon as the user adds it, but does not belong to the
   record yet. After the record is saved, `assign` adds the file to the record on the server. The user may have left the
   page by then, so nothing here depends on the component. Until everything has succeeded, pendingLists.ts stores the
   files, so that resumeUploads.ts can continue after a restart of the app. */
import { reactive, ref } from 'vue'
import { constructionentry, type FileRecord } from '@/common/script/constructionentry'
import { mediaFileUrl } from '@/common/script/fileUrls'
import { createUserNotifier } from '@/common/script/sessionExpired'
import { retryAttachmentsQuestion, retryUntilSent } from '@/common/script/retryUntilSent'
import { files } from '@/platform/files'
import { usePage } from '@/platform/pages'
import type { LocalFile, Messages } from '@/platform/types'
import { extensionOf } from './fileKinds'
import { credentials, findGroup, mediaGroupsQuery, toMediaBindingDto, uploadFile } from './mediaServer'
import {
  activeListKeys,
  deleteUnneededPhoneCopies,
  deletePhoneCopy,
  isDeleted,
  listWriters,
  newStorageKey,
  removeFromLists,
  storeActiveLists,
  writeList,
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
   * 'old': loaded with the record. 'new': uploaded here, and not yet converted by the server. '': not uploaded yet, or
   * already converted.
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
  /** 'refused': the file is too large for the server. */
  state?: 'sending' | 'failed' | 'refused'
  percent?: number
}
/**
 * What the phone stores about a file that is not assigned to a record yet. The file is on the server (`fileKey`), on
 * the phone (`kept`), or both.
 */
export type PendingAttachment = Pick<Attachment, 'node' | 'group' | 'name' | 'ext' | 'fileKey' | 'kept'>
export interface Group {
  nodeID: string
  nodeName: string
  files: Attachment[]
}

const TOAST_AT_TOP = { at: 'top', ms: 2000 } as const

let lastId = 0
const toAttachment = (f: FileRecord): Attachment => ({
  id: ++lastId,
  imgsrc: mediaFileUrl(f.originalFileAddress) || mediaFileUrl(f.transformationFileAddress),
  name: f.filename,
  ext: extensionOf(f.filename),
  bussinessGuid: f.bussinessGuid,
  imgBS: 'old',
  node: f.nodeid,
})

/**
 * Question to the user after a failed upload, if each file is on the phone or on the media server. They can choose
 * "later" without losing a file: the app uploads the files when it is online again.
 */
const LATER_QUESTION = { text: '内容已保存到服务器。附件保留在手机上，有网络后会自动上传。', cancel: '稍后上传' }

/**
 * Loads, uploads and deletes the files of one record. `onChanged` is called when the pending files change, so that the
 * page can store them. With `onChanged`, each new file is also copied into the app's storage and survives a restart.
 */
export function useAttachments(
  onChanged?: () => void,
  page: Messages = usePage(),
  showFailure = () => page.toast('上传失败！', TOAST_AT_TOP),
) {
  const groups = ref<Group[]>([])
  const failed = ref(false)
  /** Files that were added here, in upload order. Reloading the groups doesn't change this list. */
  let added: Attachment[] = []
  /** Files that a save is assigning, or has assigned, to its records. The next save leaves them out. */
  const takenBySave = new Set<Attachment>()
  /** Files that the server has assigned to a record. */
  const assigned = new Set<Attachment>()
  /** `bussinessGuid` of each file that the user has deleted from the record. */
  const deletedGuids: string[] = []

  // ---- the groups, with the files that the server has for the record
  let shownRecordKey = ''
  let loadCount = 0
  /** The latest request for the groups. Earlier requests resolve together with it. */
  let latestLoad: Promise<void>
  const load = (recordKey: string) => (latestLoad = readGroups(recordKey))
  async function readGroups(recordKey: string): Promise<void> {
    const thisLoad = ++loadCount
    shownRecordKey = recordKey
    const reply = await constructionentry.getMediaNodelist(credentials(), mediaGroupsQuery(recordKey))
    if (thisLoad !== loadCount) return latestLoad
    failed.value = !reply?.fileNodeDTOs && !groups.value.length
    if (!reply?.fileNodeDTOs) return
    for (const file of added) file.node ||= findGroup(file.group ?? '', reply.fileNodeDTOs)?.nodeID ?? ''
    const listed = reply.fileNodeDTOs.map(({ nodeID }) => nodeID)
    const photos = findGroup('照片', reply.fileNodeDTOs)?.nodeID
    // The files of a report belong to a group that the server doesn't list. Show them with the photos.
    const groupOf = (f: FileRecord) => (listed.includes(f.nodeid) ? f.nodeid : photos)
    groups.value = reply.fileNodeDTOs.map(({ nodeID, nodeName }) => ({
      nodeID,
      nodeName,
      files: [
        ...(reply.fileBussinessDTOs ?? []).filter((f) => groupOf(f) === nodeID).map(toAttachment),
        // Keep showing the pending files. Assigned files are already in the server's list above.
        ...added.filter((f) => f.node === nodeID && !assigned.has(f)),
      ],
    }))
  }

  // ---- adding and uploading
  /**
   * The last upload in the queue. Files are uploaded one after the other: on a weak network, parallel uploads would all
   * fail.
   */
  let lastUpload: Promise<unknown> = Promise.resolve()
  const enqueue = (file: Attachment) => {
    file.state = 'sending'
    file.percent = 0
    const done = lastUpload.then(() => added.includes(file) && upload(file))
    lastUpload = done
    return done
  }

  /** Uploads one file and reads its server record. A retry repeats only the steps that failed. */
  async function upload(file: Attachment): Promise<boolean> {
    file.state = 'sending'
    file.percent = 0
    if (!file.node) await load(shownRecordKey)
    if (!file.node) {
      file.state = 'failed'
      return false
    }
    if (!file.fileKey) {
      const sent = await uploadFile(file.local!, file.node, (percent) => (file.percent = percent))
      if (!sent.key) {
        file.state = sent.tooLarge ? 'refused' : 'failed'
        if (sent.tooLarge) showTooLarge(file)
        else showFailure()
        return false
      }
      file.fileKey = sent.key
      onChanged?.()
      storeActiveLists()
    }
    const info = await constructionentry.GetMediaInfo(credentials(), file.fileKey)
    if (!info.success || !info.data?.bussinessGuid) {
      file.state = 'failed'
      showFailure()
      return false
    }
    const ready = String(info.data.isComplete) === '1'
    file.bussinessGuid = info.data.bussinessGuid
    file.name = info.data.filename || file.name
    if (ready) file.imgsrc = mediaFileUrl(info.data.originalFileAddress) || file.imgsrc
    file.imgBS = ready ? '' : 'new'
    file.state = undefined
    return true
  }

  /** A promise for each message about a file that is too large. It resolves when the user has read the message. */
  const openMessages: Promise<unknown>[] = []
  const showAnywhere = createUserNotifier()
  function showTooLarge(file: Attachment) {
    const text = `文件超过服务器允许的大小：${file.name}`
    // After a save the user may have left the page. So show the message on any page, until the user has read it.
    if (takenBySave.has(file))
      openMessages.push(showAnywhere(text, true).then((hasRead) => (hasRead ? discard(file) : undefined)))
    else page.toast(text, TOAST_AT_TOP)
  }

  async function keepCopy(file: Attachment) {
    // Upload the file even if the phone is too full to keep a copy.
    const copy = await files.keep(file.local!, 'waiting').catch(() => undefined)
    file.kept = copy?.path
    if (!added.includes(file) || assigned.has(file)) return deletePhoneCopy(file)
    onChanged!()
    storeActiveLists()
  }

  /** Adds a file from the phone to its group. */
  function addToGroup(local: LocalFile, pending: PendingAttachment): Attachment {
    const notUploaded = { bussinessGuid: '', imgBS: '' } as const
    const file: Attachment = reactive({ ...pending, ...notUploaded, id: ++lastId, imgsrc: local.path, local })
    added.push(file)
    groups.value.find(({ nodeID }) => nodeID === file.node)?.files.push(file)
    return file
  }
  /** Adds and uploads files that the user has chosen. `node`: key of their group. */
  function add(node: string, chosen: LocalFile[]) {
    for (const local of chosen) {
      const file = addToGroup(local, { node, name: local.name, ext: local.ext.toLowerCase() })
      if (onChanged) void keepCopy(file)
      void enqueue(file)
    }
  }

  // ---- deleting
  async function remove(file: Attachment) {
    if (!file.bussinessGuid) return discard(file)
    deletedGuids.push(file.bussinessGuid)
    const reply = await constructionentry.getremovemedia(credentials(), file.bussinessGuid)
    page.toast(reply.success ? '删除成功！' : '删除失败！', { at: 'top', ms: 2001 })
    if (reply.success) await discard(file)
  }
  /** Removes a file from the page and from the phone. */
  async function discard(file: Attachment) {
    added = added.filter((f) => f !== file)
    for (const group of groups.value) group.files = group.files.filter((f) => f !== file)
    onChanged?.()
    await removeFromLists(file)
    deletePhoneCopy(file)
  }

  // ---- assigning the files to saved records
  /**
   * Assigns the added files to saved records, or only the files that `only` accepts. Also repeats the user's deletions.
   * Returns `false` if a file or a deletion is still pending.
   */
  async function assign(
    recordKeys: string[],
    only: (file: PendingAttachment) => boolean = () => true,
    storageKeyFor = newStorageKey,
    canAsk = true,
  ): Promise<boolean> {
    const chosen = added.filter((file) => !takenBySave.has(file) && only(file))
    if (!chosen.length && !deletedGuids.length) return true
    // Mark the files as taken only after the caller's next lines have run: a form still needs them in `pendingFiles` to
    // clean up its draft, and a page may call `getAddBusinessInfoAll` for several records in a row.
    queueMicrotask(() => {
      const tooLarge = chosen.filter((file) => file.state === 'refused' && !takenBySave.has(file))
      chosen.forEach((file) => takenBySave.add(file))
      // The record was saved without these files. So far only a toast has said so: now show a message that the user has
      // to confirm.
      tooLarge.forEach(showTooLarge)
    })
    const results = recordKeys.map((key) => assignToRecord(key, chosen, storageKeyFor(key), canAsk))
    return (await Promise.all(results)).every(Boolean)
  }

  /**
   * Assigns the chosen files to one record. The phone stores their list under `storageKey` until the server has
   * confirmed everything. `canAsk`: whether the user is asked to retry after a failure.
   */
  async function assignToRecord(recordKey: string, chosen: Attachment[], storageKey: string, canAsk: boolean) {
    /** Files of the stored list. The user can still delete some of them. */
    let listed = chosen
    const remaining = () => listed.filter((file) => added.includes(file) && !isDeleted(file))
    /** The remaining files that are not too large, whether they are already uploaded or not. */
    const uploadable = () => remaining().filter(({ state }) => state !== 'refused')
    /** Whether the stored list is enough to continue the upload after a restart. */
    const canContinueLater = () => uploadable().length > 0 && uploadable().every((file) => file.kept || file.fileKey)
    const storeList = () => writeList(storageKey, toPendingAttachments(remaining()))
    listWriters.add(storeList)
    activeListKeys.add(storageKey)
    storeList()
    const send = () => sendToRecord(recordKey, uploadable, storageKey)
    const done = await (canAsk
      ? retryUntilSent(send, () => (canContinueLater() ? LATER_QUESTION : retryAttachmentsQuestion()))
      : send())
    // Keep the files that are too large in the stored list until the user has read about them: the phone may close the
    // app before that.
    if (done) listed = listed.filter(({ state }) => state === 'refused')
    await storeList()
    await Promise.all(openMessages)
    listWriters.delete(storeList)
    activeListKeys.delete(storageKey)
    if (done || canContinueLater()) return done
    await writeList(storageKey, [])
    // Release the files, so that the next save tries them again.
    chosen.forEach((file) => takenBySave.delete(file))
    return false
  }

  /**
   * Tries once to upload the files that are not on the server yet, and to assign all of them to the record.
   * `uploadable` is called again after each request, because the user can delete files meanwhile. Returns `false` if
   * anything is still pending.
   */
  async function sendToRecord(recordKey: string, uploadable: () => Attachment[], storageKey: string): Promise<boolean> {
    const isFinished = () => !uploadable().length && !deletedGuids.length
    await lastUpload
    for (const file of uploadable()) if (file.state === 'failed') await enqueue(file)
    if (isFinished()) return true
    const uploaded = uploadable().filter(({ fileKey }) => fileKey)
    const toBinding = (file: Attachment) => toMediaBindingDto(file.fileKey!, file.node, recordKey)
    const auth = credentials()
    // This call assigns the files to the record.
    const assignment = await constructionentry.getAddBusinessInfoAll(auth, uploaded.map(toBinding))
    // After a failure, nothing is left to do if the user has deleted all files during the request.
    if (!assignment.success) return isFinished()
    for (const file of uploaded) assigned.add(file)
    await deleteUnneededPhoneCopies(uploaded, storageKey)
    // This call repeats the user's deletions, and lists the files that the server was still converting after their
    // upload. Here the media server expects '' in place of `null` as `guid`.
    const update = await constructionentry.getUpdataSaveMedia(auth, {
      deleteData: deletedGuids.join(','),
      addData: uploaded.filter(({ imgBS }) => imgBS === 'new').map((file) => ({ ...toBinding(file), guid: '' })),
    })
    return update.success && uploaded.length === uploadable().length
  }

  // ---- pending files, as a draft or a list on the phone stores them
  /** Returns the pending files that no save has taken yet. */
  const pendingFiles = () => toPendingAttachments(added.filter((file) => !takenBySave.has(file)))
  const toPendingAttachments = (list: Attachment[]): PendingAttachment[] =>
    list.map(({ node, group, name, ext, fileKey, kept }) => {
      const groupName = groups.value.find(({ nodeID }) => nodeID === node)?.nodeName ?? group
      return { node, name, ext, fileKey, kept, group: groupName }
    })
  /** Adds the files that were pending when the app was closed, and uploads them. */
  function resume(pending: PendingAttachment[]) {
    for (const file of pending) {
      const { kept: path = '', fileKey, name, ext } = file
      if (!path && !fileKey) continue
      // Skip a file that was already added: the restored page state and the draft can both contain it.
      if (added.some((one) => (path ? one.kept === path : one.fileKey === fileKey))) continue
      void enqueue(addToGroup({ path, name, ext, type: '', size: 0 }, { ...file, kept: path }))
    }
  }

  return { groups, failed, load, add, retry: enqueue, remove, assign, pendingFiles, resume }
}
