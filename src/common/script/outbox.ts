/*
 * Uploads photos and recordings of saved records. Each file stays on the phone until the server has received or refused
 * it, even if the page is left, the network is lost or the app is closed.
 */
import { ref } from 'vue'
import { toastWhenFree } from './backgroundMessages'
import { hazardServerFileUrl } from './fileUrls'
import { hazardToken } from './hazardToken'
import { files } from '@/platform/files'
import { http } from '@/platform/http'
import { kept } from '@/platform/kept'
import { messages } from '@/platform/messages'
import { systemConfig } from '@/static/config/systemConfig'
import { NewGuid } from '@/core/ids'
import { withTimeout } from '@/core/withTimeout'
import { isFileMissing, showMissingFilesMessage } from './missingFiles'
import { isFileAccepted } from './request'
import { session } from './session'
import { createRetrier, UPLOAD_PAUSES } from './retryUntilDone'

export interface StoredFile {
  path: string
  name: string
  ext: string
}
/** A file as `kept` stores it. So the names of the fields can't change. */
export interface PendingFile {
  file: StoredFile
  /** Key of the record to which the file belongs. */
  owner: string
  moduleId: string
  typeCode: string
  /**
   * Whether the app has tried to upload the file before. If that upload got no response, the file may already be on the
   * server.
   */
  tried?: true
}

const keyPrefix = () => `outbox:${session.userId()}:`
const addressOf = (call: string) => `${systemConfig.baseUrl}/api/TBL_YJZH_DANGECASEINFOApi/${call}`
const header = () => ({ Authorization: hazardToken() })

/** How long the app may check whether the server already has a file. The next files wait until this check ends. */
const CHECK_TIMEOUT_MS = 20_000
/**
 * Files of one record are the same if their sizes and these first bytes agree. On a weak line, reading a whole photo
 * takes longer than `CHECK_TIMEOUT_MS`.
 */
const COMPARED_BYTES = 100_000

/** Sizes of files on the server, by address. Otherwise each check would request all files of the record again. */
const serverSizes = new Map<string, number>()
/** Whether the server's file at this address is the same as the one on the phone. */
async function isSameFile(address: string, file: Blob, signal: AbortSignal): Promise<boolean> {
  if ((serverSizes.get(address) ?? file.size) !== file.size) return false
  const localStart = new Uint8Array(await file.slice(0, COMPARED_BYTES).arrayBuffer())
  const reply = await fetch(address, { signal })
  const length = reply.headers.get('content-length')
  if (reply.ok && length) serverSizes.set(address, Number(length))
  const reader = reply.body!.getReader()
  let isSame = !length || Number(length) === file.size
  let received = 0
  // A compressed response has no `content-length`: read such a file to its end to learn its size.
  while (isSame && (!length || received < localStart.length)) {
    const { value } = await reader.read()
    if (!value) return received === file.size
    const compared = value.subarray(0, Math.max(0, localStart.length - received))
    isSame = compared.every((byte, at) => byte === localStart[received + at])
    received += value.length
  }
  await reader.cancel()
  return isSame
}
/** Whether the server already has the file. A file that can't be compared counts as missing, and is sent again. */
async function isUploaded({ file, owner }: PendingFile, signal: AbortSignal): Promise<boolean> {
  const content = await files.read(file.path)
  if (!content) return false
  const list = { url: addressOf('GetImagePath'), method: 'GET', data: { guid: owner }, header: header() } as const
  const reply = await http.request({ ...list, quiet: true, timeout: CHECK_TIMEOUT_MS })
  const listed: string[] = reply?.data?.Result ?? []
  for (const stored of listed)
    if (await isSameFile(hazardServerFileUrl(stored), content, signal).catch(() => false)) return true
  return false
}

/** 'refused': the file is too large for the server. 'lost': the file is no longer on the phone. */
async function send({ file, owner, moduleId, typeCode }: PendingFile): Promise<'sent' | 'failed' | 'refused' | 'lost'> {
  const form = { Guid: owner, _moduleId: moduleId, _typeCode: typeCode }
  const local = { ...file, type: '', size: 0 }
  const reply = await files.upload(addressOf('ReportMultimedia'), local, form, header())
  if (reply?.statusCode === 413) return 'refused'
  if (!reply && (await isFileMissing(file.path))) return 'lost'
  return isFileAccepted(reply) ? 'sent' : 'failed'
}

/** Increases when the server has received or refused a file. */
export const settledFileCount = ref(0)
async function removeEntry(key: string, { file }: PendingFile): Promise<void> {
  await kept.remove(key)
  await files.remove(file.path)
  settledFileCount.value++
}

/** Uploads all pending files, one after the other, and retries failed uploads later. */
const outbox = createRetrier(async (tries) => {
  if (session.mode !== 'online') return 'done'
  const prefix = keyPrefix()
  const isSameUser = () => prefix === keyPrefix()
  const keys = await kept.keys(prefix)
  let failedCount = 0
  const lost: StoredFile[] = []
  // Whether the check of an earlier file has timed out. The remaining files are then sent without a check, because each
  // check could take as long.
  let hasCheckTimedOut = false
  for (const key of keys) {
    const entry = await kept.get<PendingFile>(key)
    if (!entry) continue
    let isAlreadyUploaded = false
    if (entry.tried && !hasCheckTimedOut) {
      const signal = AbortSignal.timeout(CHECK_TIMEOUT_MS)
      // If the check fails, send the file anyway.
      isAlreadyUploaded = await isUploaded(entry, signal).catch(() => false)
      hasCheckTimedOut = signal.aborted
    }
    if (!isSameUser()) continue
    if (!entry.tried) await kept.setShort(key, { ...entry, tried: true })
    const outcome = isAlreadyUploaded ? 'sent' : await send(entry)
    if (outcome === 'failed') {
      failedCount++
      continue
    }
    // Report the file as lost only if its entry still exists: otherwise another window of the app has sent it.
    if (outcome === 'lost' && (await kept.get(key))) lost.push(entry.file)
    if (outcome === 'refused') toastWhenFree(`文件超过服务器允许的大小：${entry.file.name}`)
    await removeEntry(key, entry)
  }
  showMissingFilesMessage(messages, lost)
  if (failedCount && !tries) toastWhenFree('上传失败！照片已保留，稍后自动重传。', { ms: 3000 })
  return failedCount ? 'left' : 'done'
}, UPLOAD_PAUSES)
export const sendPendingFiles = outbox.runNow

async function findEntries(owner: string): Promise<{ key: string; entry: PendingFile }[]> {
  const keys = await kept.keys(keyPrefix())
  const entries = await Promise.all(keys.map(async (key) => ({ key, entry: (await kept.get<PendingFile>(key))! })))
  return entries.filter(({ entry }) => entry?.owner === owner)
}
/** Returns the files that wait for this record, without a request: some of them may have arrived already. */
export const listPendingFiles = async (owner: string) => (await findEntries(owner)).map(({ entry }) => entry.file)
/** How long a list of photos waits for the check whether the server already has a pending file. */
const SHOWN_CHECK_TIMEOUT_MS = 5000
/**
 * Returns the files that wait for this record. A file may have arrived although its response was late or lost: then
 * removes it from the outbox, which would otherwise send it again after the user has deleted it from the record.
 */
export async function findPendingFiles(owner: string): Promise<StoredFile[]> {
  const signal = AbortSignal.timeout(CHECK_TIMEOUT_MS)
  const found = (await findEntries(owner)).map(async ({ key, entry }) => {
    async function removeIfUploaded(): Promise<boolean> {
      if (!entry.tried || !(await isUploaded(entry, signal).catch(() => false))) return false
      await removeEntry(key, entry)
      return true
    }
    // If the check takes longer, it still removes the entry. Then all lists of photos load again.
    return (await withTimeout(SHOWN_CHECK_TIMEOUT_MS, removeIfUploaded())) ? [] : [entry.file]
  })
  return (await Promise.all(found)).flat()
}

/** Returns the number of files that the signed-in user has saved and that are not on the server yet. */
export const countPendingFiles = async () => (await kept.keys(keyPrefix())).length

/**
 * Adds the files of a saved record to the outbox and starts the upload. Resolves when the entries are stored on the
 * phone.
 */
export async function addToOutbox(entries: PendingFile[]): Promise<void> {
  const at = Date.now().toString(36)
  for (const [n, pendingFile] of entries.entries())
    await kept.setShort(`${keyPrefix()}${at}:${String(n).padStart(3, '0')}:${NewGuid()}`, pendingFile)
  void outbox.runAgain()
}
