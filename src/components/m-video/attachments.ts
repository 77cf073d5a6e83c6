/* Files of one record on the media server. A file is uploaded as soon as it is added, and bound to its record when the
   record is saved. The page may be closed by then, so nothing here depends on the component. */
import { reactive, ref } from 'vue'
import { constructionentry, type FileRecord } from '@/common/script/constructionentry'
import { displayAddress } from '@/common/script/displayAddress'
import { createNotifier } from '@/common/script/sessionExpired'
import { isFileMissing, reportMissingFiles } from '@/common/script/missingFiles'
import { session } from '@/common/script/session'
import { attachmentsQuestion, retryUntilSent } from '@/common/script/retryUntilSent'
import { NewGuid } from '@/core/ids'
import { files } from '@/platform/files'
import { kept } from '@/platform/kept'
import { usePage } from '@/platform/pages'
import type { LocalFile, Messages } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { extensionOf } from './fileKinds'
import { bindingOf, credentials, findGroup, uploadFile } from './mediaServer'

export interface Attachment {
  id: number
  /** Web address, or path of the file on the phone. */
  imgsrc: string
  name: string
  ext: string
  /** Key of the file's binding to its record; '' until the server has returned it. */
  bussinessGuid: string
  /** 'old': loaded with the record; 'new': uploaded here, while the server still had to convert it. */
  imgBS: 'old' | 'new' | ''
  /** Key of the file's group on the server; '' until the groups are loaded. */
  node: string
  /** The chosen file. Only files that were added here have it. */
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
 * A file that is pending until its record is saved, as a draft stores it. It is on the server (`fileKey`), on the phone
 * (`kept`), or both.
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
  imgsrc: displayAddress(f.originalFileAddress) || displayAddress(f.transformationFileAddress),
  name: f.filename,
  ext: extensionOf(f.filename),
  bussinessGuid: f.bussinessGuid,
  imgBS: 'old',
  node: f.nodeid,
})

/**
 * Question after a failed upload if the phone has copies of all files. "Later" loses nothing: the app uploads them when
 * it is online again.
 */
const LATER = () => ({ text: '内容已保存到服务器。附件保留在手机上，有网络后会自动上传。', cancel: '稍后上传' })

/**
 * Storage keys of the pending files of saved records. Each list of files is stored until all of them are uploaded and
 * bound.
 */
const KEY_PREFIX = 'binding:'
const storageKey = (owner: string) => `${KEY_PREFIX}${session.userId()}:${owner}`
/** Separates the record key from an id, so that each save stores a list of its own. */
const SAVE_SEPARATOR = ':note:'
/** Storage keys of the running uploads. */
const activeKeys = new Set<string>()
/** One function for each running upload, which stores the upload's list of pending files again. */
const listWriters = new Set<() => void>()
const readList = async (key: string) => (await kept.get<PendingAttachment[]>(key)) ?? []
const writeList = (key: string, files: PendingAttachment[]) =>
  files.length ? kept.setShort(key, files) : kept.remove(key)

/** Files that the user has deleted, also while they were being uploaded. */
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
 * Deletes the phone's copies of files that arrived. One save can create several records with the same files, so a copy
 * stays while another record's stored list has no server key for it.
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
  const losses = await Promise.all(
    stored.map(async ({ fileKey, kept: path }) => !fileKey && (!path || isFileMissing(path))),
  )
  const lost = stored.filter((_, n) => losses[n])
  if (!lost.length) return stored
  const remaining = stored.filter((_, n) => !losses[n])
  if (await writeList(key, remaining)) reportMissingFiles(messages, lost)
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
 * Continues the uploads that ended with the app. After the user postpones one record's files, the files of the other
 * records are still tried, since the failure may concern only that record. But the user is not asked again.
 */
export async function resumeUploads(messages: Messages): Promise<void> {
  const prefix = storageKey('')
  const keys = await kept.keys(prefix)
  // A running upload already asks the user about its failures.
  let canAsk = !activeKeys.size
  const ownerOf = (key: string) => key.slice(prefix.length).split(SAVE_SEPARATOR)[0]!
  for (const owner of new Set(keys.map(ownerOf))) {
    const pendingKeys = keys.filter((key) => ownerOf(key) === owner && !activeKeys.has(key))
    for (const key of pendingKeys) activeKeys.add(key)
    const [first = ''] = pendingKeys
    const storedFiles = await mergeLists(pendingKeys)
    // Another user may have signed in meanwhile.
    const files = prefix === storageKey('') ? await withoutLost(first, storedFiles, messages) : []
    if (files.length) canAsk = (await bindPendingAttachments(files, owner, messages, first, canAsk)) && canAsk
    for (const key of pendingKeys) activeKeys.delete(key)
  }
}

/**
 * Binds pending files to a saved record, without a page. All calls for one record share a storage key, so that files
 * that are passed twice are stored once.
 */
export function bindPendingAttachments(
  files: PendingAttachment[],
  owner: string,
  messages: Messages,
  key = storageKey(owner),
  canAsk = true,
) {
  // Show no message for each failed file: no page shows the files, and the question after the upload covers them all.
  const ignore = () => {}
  const media = useAttachments(ignore, messages, ignore)
  media.resume(files)
  return media.bind(owner, undefined, key, canAsk)
}

/**
 * `changed` is called when the pending files change, so that the host can store them. With it each new file is also
 * copied into the app's storage, and survives a restart.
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
  /** Uploads run one after the other: on a weak network each file then arrives, instead of none. */
  let uploads: Promise<unknown> = Promise.resolve()
  const bound = new Set<Attachment>()
  /** Files that a save is binding to its record, however long that takes. */
  const takenBySave = new Set<Attachment>()
  const showAnywhere = createNotifier()
  /** Open messages about files of a saved record that are too large. Each one ends when the user has read it. */
  const openMessages: Promise<unknown>[] = []
  let shownOwner = ''

  /** The latest load of the groups. An outdated load ends together with it. */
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
    // Files of a report are in a group that the server doesn't list. Show them with the photos.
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
    // After a save the user may have left the page. Such a message appears on any page and waits until it is read.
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
    if (ready) file.imgsrc = displayAddress(info.data.originalFileAddress) || file.imgsrc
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
   * Binds the added files, or those that `only` accepts, to a saved record, and repeats the removals. Until that is
   * done, the files are stored under `key`. `canAsk`: whether the user is asked to retry after a failure.
   */
  async function bind(
    owner: string,
    only: (file: PendingAttachment) => boolean = () => true,
    key = storageKey(owner) + SAVE_SEPARATOR + NewGuid(),
    canAsk = true,
  ): Promise<boolean> {
    let batch = added.filter((file) => !takenBySave.has(file) && only(file))
    if (!batch.length && !removed.length) return true
    // Mark the files as taken a moment later: one save can create several records, and each of them binds the same
    // files.
    queueMicrotask(() => {
      const refused = batch.filter((file) => file.state === 'refused' && !takenBySave.has(file))
      batch.forEach((file) => takenBySave.add(file))
      // Until now only a toast has mentioned that these files are too large. The record was saved without them, so show
      // a message that the user has to confirm.
      refused.forEach(showTooLarge)
    })
    const binding = (file: Attachment, guid: string | null) => bindingOf(file.fileKey!, file.node, owner, guid)
    const existing = () => batch.filter((f) => added.includes(f) && !isDeleted(f))
    const unsent = () => existing().filter((f) => f.state !== 'refused')
    const isFinished = () => !unsent().length && !removed.length
    const sendAll = async () => {
      await uploads
      for (const file of unsent()) if (file.state === 'failed') await enqueue(file)
      if (isFinished()) return true
      const sent = unsent().filter((f) => f.fileKey)
      const as = credentials()
      const related = await constructionentry.getAddBusinessInfoAll(
        as,
        sent.map((f) => binding(f, null)),
      )
      if (!related.success) return isFinished()
      for (const file of sent) bound.add(file)
      await deleteCopies(sent, key)
      const updated = await constructionentry.getUpdataSaveMedia(as, {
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
      ? retryUntilSent(sendAll, () => (canContinueLater() ? LATER() : attachmentsQuestion()))
      : sendAll())
    // Keep the refused files in the stored list until the user has read about them: the phone may close the app before.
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

  /** Pending files that no save has taken yet. */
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
      // Skip a file that is already here: the restored page state and the draft can both hold it.
      if (added.some((one) => (path ? one.kept === path : one.fileKey === rest.fileKey))) continue
      const local = { path, name: rest.name, ext: rest.ext, type: '', size: 0 }
      const own = { id: ++lastId, imgsrc: path, bussinessGuid: '', imgBS: '' } as const
      const file: Attachment = reactive({ ...rest, ...own, kept: path, local })
      added.push(file)
      groups.value.find((g) => g.nodeID === file.node)?.files.push(file)
      void enqueue(file)
    }
  }

  return { groups, failed, load, add, retry: enqueue, remove, bind, waiting, resume }
}
