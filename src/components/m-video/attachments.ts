/* Files of one record on the media server. A file is uploaded as soon as the user adds it, but does not belong to the
   record yet. After the record is saved, the app binds the file to it: this adds the file to the record on the server.
   The user may have left the page by then, so nothing here depends on the component. */
import { reactive, ref } from 'vue'
import { constructionentry, type FileRecord } from '@/common/script/constructionentry'
import { mediaFileUrl } from '@/common/script/fileUrls'
import { createUserNotifier } from '@/common/script/sessionExpired'
import { isFileMissing, showMissingFilesMessage } from '@/common/script/missingFiles'
import { session } from '@/common/script/session'
import { retryAttachmentsQuestion, retryUntilSent } from '@/common/script/retryUntilSent'
import { NewGuid } from '@/core/ids'
import { files } from '@/platform/files'
import { kept } from '@/platform/kept'
import { usePage } from '@/platform/pages'
import type { LocalFile, Messages } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { extensionOf } from './fileKinds'
import { toMediaBindingDto, credentials, findGroup, uploadFile } from './mediaServer'

export interface Attachment {
  id: number
  /** Web address, or path of the file on the phone. */
  imgsrc: string
  name: string
  ext: string
  /** Key of the file's binding to its record; '' until the server has returned it. */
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
  fileKey?: string
  state?: 'sending' | 'failed' | 'refused'
  percent?: number
}
/**
 * What a draft stores about a file that is not assigned to a record yet. The file is on the server (`fileKey`), on the
 * phone (`kept`), or both.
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
const LATER = () => ({ text: '内容已保存到服务器。附件保留在手机上，有网络后会自动上传。', cancel: '稍后上传' })

/**
 * Each save stores the list of its pending files under a key with this prefix. The list is deleted when its files are
 * bound. After a failure, it is also deleted if the upload can't continue later (see `canContinueLater`).
 */
const KEY_PREFIX = 'binding:'
const storageKey = (owner: string) => `${KEY_PREFIX}${session.userId()}:${owner}`
/** In a storage key, separates the record key from a random id: each save stores its own list of files. */
const SAVE_SEPARATOR = ':note:'
/** Storage keys of the running uploads. */
const activeKeys = new Set<string>()
/** For each running upload, a function that stores its current list of pending files. */
const listWriters = new Set<() => void>()
const readList = async (key: string) => (await kept.get<PendingAttachment[]>(key)) ?? []
const writeList = (key: string, files: PendingAttachment[]) =>
  files.length ? kept.setShort(key, files) : kept.remove(key)

/** Files that the user has deleted. An upload that is already running must not assign them to a record. */
const deleted: PendingAttachment[] = []
const isDeleted = (file: PendingAttachment) =>
  deleted.some((one) => (!!one.kept && one.kept === file.kept) || (!!one.fileKey && one.fileKey === file.fileKey))
async function removeFromLists(file: PendingAttachment): Promise<void> {
  deleted.push(file)
  listWriters.forEach((write) => write())
  for (const key of await kept.keys(KEY_PREFIX)) {
    const files = await readList(key)
    const remaining = files.filter((one) => !isDeleted(one))
    if (remaining.length < files.length && !activeKeys.has(key)) await writeList(key, remaining)
  }
}

const deleteCopy = ({ kept }: PendingAttachment) => void (kept && files.remove(kept))
/**
 * Deletes the phone's copies of files that the server has. One save can create several records with the same files, so
 * a copy stays while another record still has to upload it.
 */
async function deleteCopies(sent: PendingAttachment[], ownKey: string): Promise<void> {
  const others = (await kept.keys(KEY_PREFIX)).filter((key) => key !== ownKey)
  const needed = (await Promise.all(others.map(readList))).flat().filter(({ fileKey }) => !fileKey)
  for (const file of sent) if (!needed.some((one) => one.kept === file.kept)) deleteCopy(file)
}

/**
 * Returns the files of a stored list that can still be uploaded. Reports files that the phone has lost in one message,
 * and removes them from the list.
 */
async function withoutLost(key: string, stored: PendingAttachment[], messages: Messages): Promise<PendingAttachment[]> {
  const isLost = await Promise.all(
    stored.map(async ({ fileKey, kept: path }) => !fileKey && (!path || isFileMissing(path))),
  )
  const lostFiles = stored.filter((_, n) => isLost[n])
  if (!lostFiles.length) return stored
  const remaining = stored.filter((_, n) => !isLost[n])
  if (await writeList(key, remaining)) showMissingFilesMessage(messages, lostFiles)
  return remaining
}

/** Merges several stored lists of pending files into the first one, and returns the files. */
async function mergeLists([first = '', ...others]: string[]): Promise<PendingAttachment[]> {
  const files = await readList(first)
  if (!others.length) return files
  const all = [...files, ...(await Promise.all(others.map(readList))).flat()]
  // If the phone is too full to store the merged list, the other lists are merged next time.
  if (!(await kept.set(first, all))) return files
  await Promise.all(others.map(kept.remove))
  return all
}
/**
 * Continues the uploads that were postponed, or interrupted when the app was closed. If the user postpones the files of
 * one record, the app still tries the files of the other records, but does not ask the user again.
 */
export async function resumeUploads(messages: Messages): Promise<void> {
  const prefix = storageKey('')
  const keys = await kept.keys(prefix)
  // Don't ask the user while another upload is running: that upload asks about its own failures.
  let canAsk = !activeKeys.size
  const ownerOf = (key: string) => key.slice(prefix.length).split(SAVE_SEPARATOR)[0]!
  for (const owner of new Set(keys.map(ownerOf))) {
    const pendingKeys = keys.filter((key) => ownerOf(key) === owner && !activeKeys.has(key))
    for (const key of pendingKeys) activeKeys.add(key)
    const [first = ''] = pendingKeys
    const storedFiles = await mergeLists(pendingKeys)
    // Upload nothing if another user has signed in meanwhile.
    const files = prefix === storageKey('') ? await withoutLost(first, storedFiles, messages) : []
    if (files.length) canAsk = (await assignPendingAttachments(files, owner, messages, first, canAsk)) && canAsk
    for (const key of pendingKeys) activeKeys.delete(key)
  }
}

/**
 * Assigns pending files to a saved record, without a page. By default, all calls for one record use the same storage
 * key: if a file is passed twice, it is still stored only once.
 */
export function assignPendingAttachments(
  files: PendingAttachment[],
  recordKey: string,
  messages: Messages,
  key = storageKey(recordKey),
  canAsk = true,
) {
  // Show no message for each failed file: no page shows the files, and the question after the upload covers them all.
  const ignore = () => {}
  const media = useAttachments(ignore, messages, ignore)
  media.resume(files)
  return media.assign(recordKey, undefined, key, canAsk)
}

/**
 * Loads, uploads and deletes the files of one record. `changed` is called when the pending files change, so that the
 * page can store them. With `changed`, each new file is also copied into the app's storage and survives a restart.
 */
export function useAttachments(
  changed?: () => void,
  page: Messages = usePage(),
  showFailure = () => page.toast('上传失败！', TOAST_AT_TOP),
) {
  const groups = ref<Group[]>([])
  const failed = ref(false)
  /** Files that were added here, in upload order. Reloading the groups doesn't change this list. */
  let added: Attachment[] = []
  const removed: string[] = []
  let loadCount = 0
  /**
   * The last upload in the queue. Files are uploaded one after the other: on a weak network, parallel uploads would all
   * fail.
   */
  let uploads: Promise<unknown> = Promise.resolve()
  const bound = new Set<Attachment>()
  /** Files that a save is assigning to its record. The next save leaves them out. */
  const takenBySave = new Set<Attachment>()
  const showAnywhere = createUserNotifier()
  /** A promise for each message about a file that is too large. It resolves when the user has read the message. */
  const openMessages: Promise<unknown>[] = []
  let shownOwner = ''

  /** The latest request for the groups. Earlier requests resolve together with it. */
  let latestLoad: Promise<void>
  const load = (owner: string) => (latestLoad = readGroups(owner))
  async function readGroups(owner: string): Promise<void> {
    const thisLoad = ++loadCount
    shownOwner = owner
    const reply = await constructionentry.getMediaNodelist(credentials(), {
      nodeMark: systemConfig.nisjbrhc,
      belongID: owner,
    })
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
        // Keep showing the pending files. Bound files are already in the server's list above.
        ...added.filter((f) => f.node === nodeID && !bound.has(f)),
      ],
    }))
  }

  async function keepCopy(file: Attachment) {
    // Upload the file even if the phone is too full to keep a copy.
    const copy = await files.keep(file.local!, 'waiting').catch(() => undefined)
    file.kept = copy?.path
    if (!added.includes(file) || bound.has(file)) return deleteCopy(file)
    changed!()
    listWriters.forEach((write) => write())
  }

  const discard = async (file: Attachment) => {
    added = added.filter((f) => f !== file)
    for (const group of groups.value) group.files = group.files.filter((f) => f !== file)
    changed?.()
    await removeFromLists(file)
    deleteCopy(file)
  }

  function showTooLarge(file: Attachment) {
    const text = `文件超过服务器允许的大小：${file.name}`
    // After a save the user may have left the page. So show the message on any page, until the user has read it.
    if (takenBySave.has(file))
      openMessages.push(showAnywhere(text, true).then((hasRead) => (hasRead ? discard(file) : undefined)))
    else page.toast(text, TOAST_AT_TOP)
  }

  /** Uploads one file and reads its server record. A retry repeats only the steps that failed. */
  async function send(file: Attachment): Promise<boolean> {
    const local = file.local!
    file.state = 'sending'
    file.percent = 0
    if (!file.node) await load(shownOwner)
    if (!file.node) {
      file.state = 'failed'
      return false
    }
    if (!file.fileKey) {
      const sent = await uploadFile(local, file.node, (percent) => (file.percent = percent))
      if (!sent.key) {
        file.state = sent.tooLarge ? 'refused' : 'failed'
        if (sent.tooLarge) showTooLarge(file)
        else showFailure()
        return false
      }
      file.fileKey = sent.key
      changed?.()
      listWriters.forEach((write) => write())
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

  const enqueue = (file: Attachment) => {
    file.state = 'sending'
    file.percent = 0
    const done = uploads.then(() => added.includes(file) && send(file))
    uploads = done
    return done
  }

  function add(node: string, chosen: LocalFile[]) {
    for (const local of chosen) {
      const file: Attachment = reactive({
        id: ++lastId,
        imgsrc: local.path,
        name: local.name,
        ext: local.ext.toLowerCase(),
        bussinessGuid: '',
        imgBS: '',
        node,
        local,
      })
      added.push(file)
      // Find the group again: the groups may have been reloaded while the user chose the files.
      groups.value.find((g) => g.nodeID === node)?.files.push(file)
      if (changed) void keepCopy(file)
      void enqueue(file)
    }
  }

  async function remove(file: Attachment) {
    if (!file.bussinessGuid) return discard(file)
    removed.push(file.bussinessGuid)
    const done = await constructionentry.getremovemedia(credentials(), file.bussinessGuid)
    page.toast(done.success ? '删除成功！' : '删除失败！', { at: 'top', ms: 2001 })
    if (done.success) await discard(file)
  }

  /**
   * Assigns the added files to a saved record, or only the files that `only` accepts. Also repeats the user's
   * deletions. The phone stores the list of files under `key` until the server has confirmed everything. `canAsk`:
   * whether the user is asked to retry after a failure. Returns `false` if a file or a deletion is still pending.
   */
  async function assign(
    owner: string,
    only: (file: PendingAttachment) => boolean = () => true,
    key = storageKey(owner) + SAVE_SEPARATOR + NewGuid(),
    canAsk = true,
  ): Promise<boolean> {
    let batch = added.filter((file) => !takenBySave.has(file) && only(file))
    if (!batch.length && !removed.length) return true
    // One save can create several records. It then calls `assign` for each of them, with the same files. So mark the
    // files as taken only after all of these calls.
    queueMicrotask(() => {
      const refused = batch.filter((file) => file.state === 'refused' && !takenBySave.has(file))
      batch.forEach((file) => takenBySave.add(file))
      // These files are too large, and the record was saved without them. So far only a toast has said so: now show a
      // message that the user has to confirm.
      refused.forEach(showTooLarge)
    })
    const binding = (file: Attachment, guid: string | null) => toMediaBindingDto(file.fileKey!, file.node, owner, guid)
    const existing = () => batch.filter((f) => added.includes(f) && !isDeleted(f))
    const unsent = () => existing().filter((f) => f.state !== 'refused')
    const isFinished = () => !unsent().length && !removed.length
    const sendAll = async () => {
      await uploads
      for (const file of unsent()) if (file.state === 'failed') await enqueue(file)
      if (isFinished()) return true
      const sent = unsent().filter((f) => f.fileKey)
      const auth = credentials()
      const related = await constructionentry.getAddBusinessInfoAll(
        auth,
        sent.map((f) => binding(f, null)),
      )
      if (!related.success) return isFinished()
      for (const file of sent) bound.add(file)
      await deleteCopies(sent, key)
      const updated = await constructionentry.getUpdataSaveMedia(auth, {
        deleteData: removed.join(','),
        addData: sent.filter((f) => f.imgBS === 'new').map((f) => binding(f, '')),
      })
      return updated.success && sent.length === unsent().length
    }
    const storeList = () => writeList(key, toWaitingFiles(existing()))
    listWriters.add(storeList)
    activeKeys.add(key)
    storeList()
    /** Whether the stored list is enough to continue the upload after a restart. */
    const canContinueLater = () => unsent().length > 0 && unsent().every((file) => file.kept || file.fileKey)
    const done = await (canAsk
      ? retryUntilSent(sendAll, () => (canContinueLater() ? LATER() : retryAttachmentsQuestion()))
      : sendAll())
    // Keep the refused files in the stored list until the user has read about them: the phone may close the app before
    // that.
    if (done) batch = batch.filter(({ state }) => state === 'refused')
    await storeList()
    await Promise.all(openMessages)
    listWriters.delete(storeList)
    activeKeys.delete(key)
    if (done || canContinueLater()) return done
    await kept.remove(key)
    // Release the files, so that the next save tries them again.
    batch.forEach((file) => takenBySave.delete(file))
    return false
  }

  /** Returns the pending files that no save has taken yet. */
  const waiting = () => toWaitingFiles(added.filter((file) => !takenBySave.has(file)))
  const toWaitingFiles = (list: Attachment[]): PendingAttachment[] =>
    list.map(({ node, group, name, ext, fileKey, kept }) => ({
      node,
      name,
      ext,
      fileKey,
      kept,
      group: groups.value.find(({ nodeID }) => nodeID === node)?.nodeName ?? group,
    }))
  /** Adds the files that were pending when the app was closed, and uploads them. */
  function resume(files: PendingAttachment[]) {
    for (const { kept: path = '', ...rest } of files) {
      if (!path && !rest.fileKey) continue
      // Skip a file that was already added: the restored page state and the draft can both contain it.
      if (added.some((one) => (path ? one.kept === path : one.fileKey === rest.fileKey))) continue
      const local = { path, name: rest.name, ext: rest.ext, type: '', size: 0 }
      const own = { id: ++lastId, imgsrc: path, bussinessGuid: '', imgBS: '' } as const
      const file: Attachment = reactive({ ...rest, ...own, kept: path, local })
      added.push(file)
      groups.value.find((g) => g.nodeID === file.node)?.files.push(file)
      void enqueue(file)
    }
  }

  return { groups, failed, load, add, retry: enqueue, remove, assign, waiting, resume }
}
