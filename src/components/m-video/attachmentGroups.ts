/* The groups of files that a page shows for one record. They contain three sorts of files:
   - files that the server has for the record;
   - files that the user has added here, until the server has them for the record;
   - files that wait: earlier saves of the record have not assigned them yet.
   The same file can be in several of these lists, and is shown once. */
import { reactive, ref, shallowRef } from 'vue'
import { constructionentry, type FileNode, type FileRecord } from '@/common/script/constructionentry'
import { mediaFileUrl } from '@/common/script/fileUrls'
import { withTimeout } from '@/core/withTimeout'
import type { LocalFile } from '@/platform/types'
import type { Attachment, Group, PendingAttachment } from './attachments'
import { extensionOf } from './fileKinds'
import { credentials, findMediaGroup, mediaGroupsQuery } from './mediaServer'
import { findWaitingFiles, isSameFile } from './pendingLists'

/** How long a form waits for the server records of waiting files, before it shows the files of the record without them. */
const FILE_RECORDS_TIMEOUT_MS = 5000

let lastId = 0
const toAttachment = (f: FileRecord): Attachment => ({
  id: ++lastId,
  imgsrc: mediaFileUrl(f.originalFileAddress) || mediaFileUrl(f.transformationFileAddress),
  name: f.filename ?? '',
  ext: extensionOf(f.filename ?? ''),
  bussinessGuid: f.bussinessGuid,
  imgBS: 'old',
  node: f.nodeid,
})
/**
 * Whether two attachments are the same file on the server. If a save has created several records, each of them has its
 * own `bussinessGuid` for the file, but the address is the same.
 */
const isSameOnServer = (one: Attachment, other: Attachment) =>
  (!!one.bussinessGuid && one.bussinessGuid === other.bussinessGuid) || (!!one.imgsrc && one.imgsrc === other.imgsrc)
/** Whether the server lists a waiting file. `listed`: the files that the server has for the record. */
function isListed(waitingFile: Attachment, listed: Attachment[]): boolean {
  if (listed.some((file) => isSameOnServer(file, waitingFile))) return true
  // If the server record of an uploaded file could not be read, only the file's name tells.
  const isUnread = !!waitingFile.fileKey && !waitingFile.bussinessGuid
  return isUnread && listed.some(({ name }) => name === waitingFile.name)
}

/** Creates an attachment for a file on the phone that is not assigned to a record yet. */
export const toLocalAttachment = (local: LocalFile, pending: PendingAttachment): Attachment =>
  // Without `reactive`, lists would not contain the objects that the template passes to `retry` and `remove`.
  reactive({ ...pending, bussinessGuid: '', imgBS: '', id: ++lastId, imgsrc: local.path, local })
export const toLocalFile = ({ kept: path = '', name, ext }: PendingAttachment): LocalFile => ({
  path,
  name,
  ext,
  type: '',
  size: 0,
})

/** Reads the server record of an uploaded file. Returns `false` if that fails. `quiet`: the user has not started this. */
export async function readServerRecord(file: Attachment, quiet: boolean): Promise<boolean> {
  const info = await constructionentry.GetMediaInfo(credentials(quiet), file.fileKey!)
  if (!info.success || !info.data?.bussinessGuid) return false
  const ready = String(info.data.isComplete) === '1'
  file.bussinessGuid = info.data.bussinessGuid
  file.name = info.data.filename || file.name
  if (ready) file.imgsrc = mediaFileUrl(info.data.originalFileAddress) || file.imgsrc
  file.imgBS = ready ? '' : 'new'
  return true
}

interface Context {
  /** Returns the files that the user has added here, in upload order. */
  getAdded(): Attachment[]
  /** Whether this is a retry in the background. */
  isRetry: boolean
}
export function createAttachmentGroups({ getAdded, isRetry }: Context) {
  const groups = ref<Group[]>([])
  const failed = ref(false)
  /**
   * Files that earlier saves of the shown record have not assigned yet. They have an upload of their own. Added files
   * with `takenBy: 'laterUpload'` are here, too.
   */
  const waiting = shallowRef<Attachment[]>([])
  /** `bussinessGuid` of each file that the server has deleted. A late response may still list such a file. */
  const goneGuids = new Set<string>()

  let shownRecordKey = ''
  let loadCount = 0
  /** The latest request for the groups. Earlier requests resolve together with it. */
  let latestLoad: Promise<void>
  /** `quiet`: the user has not started this. */
  const load = (recordKey: string, quiet = isRetry) => (latestLoad = readGroups(recordKey, quiet))
  async function readGroups(recordKey: string, quiet: boolean): Promise<void> {
    const thisLoad = ++loadCount
    const isOutdated = () => thisLoad !== loadCount
    shownRecordKey = recordKey
    const assignedBefore = getAdded().filter(({ isAssigned }) => isAssigned)
    const request = constructionentry.getMediaNodelist(credentials(quiet), mediaGroupsQuery(recordKey))
    const found = await findWaitingFiles(recordKey)
    if (isOutdated()) return latestLoad
    updateWaiting(found)
    // The server may have assigned a file although its response was lost. Then the response below lists the file, too.
    const unread = waiting.value.filter((file) => file.fileKey && !file.bussinessGuid)
    await withTimeout(FILE_RECORDS_TIMEOUT_MS, Promise.all(unread.map((file) => readServerRecord(file, quiet))))
    const reply = await request
    if (isOutdated()) return latestLoad
    failed.value = !reply?.fileNodeDTOs && !groups.value.length
    if (reply?.fileNodeDTOs) showGroups(reply.fileNodeDTOs, reply.fileBussinessDTOs ?? [], assignedBefore)
  }
  /**
   * Shows the groups with the files that the server has for the record (`records`), and with those that it doesn't have
   * yet. `assignedBefore`: the added files that the server had assigned before it was asked. It may have left out those
   * that it has assigned since.
   */
  function showGroups(nodes: FileNode[], records: FileRecord[], assignedBefore: Attachment[]) {
    for (const file of [...getAdded(), ...waiting.value])
      file.node ||= findMediaGroup(file.group ?? '', nodes)?.nodeID ?? ''
    const unassigned = getAdded().filter((file) => !assignedBefore.includes(file) && file.takenBy !== 'laterUpload')
    const listed = records
      .map(toAttachment)
      .filter((file) => !goneGuids.has(file.bussinessGuid) && !unassigned.some((one) => isSameOnServer(one, file)))
    const unlisted = [...unassigned, ...waiting.value.filter((file) => !isListed(file, listed))]
    keepTiles(listed)
    // The files of a report belong to a group that the server doesn't list. Show them with the photos.
    const photos = findMediaGroup('照片', nodes)?.nodeID
    const groupOf = ({ node }: Attachment) => (nodes.some(({ nodeID }) => nodeID === node) ? node : photos)
    groups.value = nodes.map(({ nodeID, nodeName }) => ({
      nodeID,
      nodeName,
      files: [...listed.filter((file) => groupOf(file) === nodeID), ...unlisted.filter(({ node }) => node === nodeID)],
    }))
  }
  const shownFiles = () => groups.value.flatMap((group) => group.files)
  /** `found`: the files that wait for the shown record, including those that were added here. */
  function updateWaiting(found: (Attachment | PendingAttachment)[]) {
    const foundElsewhere = found.filter((file) => !getAdded().some((one) => one === file))
    for (const file of getAdded())
      if (file.takenBy && foundElsewhere.some((one) => isSameFile(one, file))) file.takenBy = 'laterUpload'
    const ownUploads = getAdded().filter(({ takenBy }) => takenBy !== 'laterUpload')
    waiting.value = foundElsewhere
      .filter((file) => !ownUploads.some((one) => isSameFile(one, file)))
      .map((file) => {
        const shown = shownFiles().find((one) => isSameFile(one, file))
        if (!('id' in file)) return shown ?? toLocalAttachment(toLocalFile(file), file)
        // Each retry adds the file again. Let it keep its tile, because the tile may show the button "delete".
        if (shown) file.id = shown.id
        return file
      })
  }
  /**
   * Lets the files that the server lists keep the tiles in which they are already shown, so that no picture blinks. With
   * `kept` and `fileKey`, `remove` also stops an upload that has not ended.
   */
  function keepTiles(listed: Attachment[]) {
    const shown = new Set([...shownFiles(), ...waiting.value])
    for (const file of listed) {
      const before = [...shown].find((one) => isSameOnServer(one, file))
      if (!before) continue
      shown.delete(before)
      const { id, local, kept, fileKey } = before
      Object.assign(file, { id, local, kept, fileKey })
    }
  }

  return {
    groups,
    /** Whether the groups could not be loaded, and there are none to show. */
    failed,
    /** Returns all shown files. */
    files: shownFiles,
    load,
    reload: () => load(shownRecordKey),
    /** Whether an earlier save is still sending the file, or will send it later. */
    isWaiting: (file: Attachment) => file.imgBS !== 'old' && waiting.value.some((one) => isSameFile(one, file)),
    /** Shows an added file in its group. */
    add: (file: Attachment) => void groups.value.find(({ nodeID }) => nodeID === file.node)?.files.push(file),
    remove(file: Attachment) {
      waiting.value = waiting.value.filter((one) => !isSameFile(one, file))
      for (const group of groups.value) group.files = group.files.filter((one) => one !== file)
    },
    /** Call this when the server has deleted a file. */
    noteDeleted: (file: Attachment) => void goneGuids.add(file.bussinessGuid),
  }
}
