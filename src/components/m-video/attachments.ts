/* Files of one record on the media server. A file is uploaded as soon as the user adds it, but does not belong to the
   record yet. After the record is saved, `assign` adds the file to the record on the server: see assignAttachments.ts.
   The user may have left the page by then, so nothing here depends on the component. Until everything has succeeded,
   pendingLists.ts stores the files, so that resumeUploads.ts can continue after a restart of the app. */
import { reactive, ref } from 'vue'
import { constructionentry, type FileRecord } from '@/common/script/constructionentry'
import { mediaFileUrl } from '@/common/script/fileUrls'
import { files } from '@/platform/files'
import { usePage } from '@/platform/pages'
import { makeQueue } from '@/platform/queue'
import type { LocalFile, Messages } from '@/platform/types'
import { createAttachmentAssigner } from './assignAttachments'
import { extensionOf } from './fileKinds'
import { credentials, findMediaGroup, mediaGroupsQuery, uploadFile } from './mediaServer'
import { deletePhoneCopy, removeFromLists, storeActiveLists } from './pendingLists'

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
  /**
   * `bussinessGuid` of each file that the user has deleted from the record. The list is never emptied, so every later
   * `assign` repeats these deletions, even if there is no file to assign.
   */
  const deletedGuids: string[] = []
  const { assign, showTooLarge, takenBySave, assigned } = createAttachmentAssigner({
    getAdded: () => added,
    deletedGuids,
    finishUploads,
    toPendingAttachments,
    discard,
    showToast: (text) => page.toast(text, TOAST_AT_TOP),
  })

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
    for (const file of added) file.node ||= findMediaGroup(file.group ?? '', reply.fileNodeDTOs)?.nodeID ?? ''
    const listed = reply.fileNodeDTOs.map(({ nodeID }) => nodeID)
    const photos = findMediaGroup('照片', reply.fileNodeDTOs)?.nodeID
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
  /** Files are uploaded one after the other: on a weak network, parallel uploads would all fail. */
  const runInTurn = makeQueue()
  const enqueue = (file: Attachment) => {
    file.state = 'sending'
    file.percent = 0
    return runInTurn(() => added.includes(file) && upload(file))
  }
  /** Waits for the running uploads, then tries the failed ones of these files once more. */
  async function finishUploads(getFiles: () => Attachment[]): Promise<void> {
    await runInTurn(() => undefined)
    for (const file of getFiles()) if (file.state === 'failed') await enqueue(file)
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
      // Prefer the copy: an iPhone in the background can lose the chosen file.
      const source = { ...file.local!, path: file.kept || file.local!.path }
      const sent = await uploadFile(source, file.node, (percent) => (file.percent = percent))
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
    // Without `reactive`, `added` would not contain the objects that the template passes to `retry` and `remove`.
    const file: Attachment = reactive({ ...pending, ...notUploaded, id: ++lastId, imgsrc: local.path, local })
    added.push(file)
    groups.value.find(({ nodeID }) => nodeID === file.node)?.files.push(file)
    return file
  }
  /**
   * Adds and uploads files that the user has chosen. `node`: key of their group. Resolves when the phone has copied the
   * files, even if that failed.
   */
  async function add(node: string, chosen: LocalFile[]): Promise<true> {
    const copies = chosen.map((local) => {
      const file = addToGroup(local, { node, name: local.name, ext: local.ext.toLowerCase() })
      const copy = onChanged && keepCopy(file)
      void enqueue(file)
      return copy
    })
    await Promise.all(copies)
    return true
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

  // ---- pending files, as a draft or a list on the phone stores them
  /** Returns the pending files that no save has taken yet. */
  const pendingFiles = () => toPendingAttachments(added.filter((file) => !takenBySave.has(file)))
  function toPendingAttachments(list: Attachment[]): PendingAttachment[] {
    return list.map(({ node, group, name, ext, fileKey, kept }) => {
      const groupName = groups.value.find(({ nodeID }) => nodeID === node)?.nodeName ?? group
      return { node, name, ext, fileKey, kept, group: groupName }
    })
  }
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
