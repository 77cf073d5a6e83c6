/*
 * Photos and recordings of saved records on their way to the server. They lie on the phone until they have arrived,
 * whatever becomes of the page, the network and the app.
 */
import { storedAddress } from './displayAddress'
import { hazardToken } from './hazardToken'
import { files } from '@/platform/files'
import { http } from '@/platform/http'
import { kept } from '@/platform/kept'
import { messages } from '@/platform/messages'
import { systemConfig } from '@/static/config/systemConfig'
import { NewGuid } from '@/core/ids'
import { isLost, tellLost } from './lostFiles'
import { session } from './session'
import { untilDone } from './untilDone'

/** A file with a place of its own on the phone. */
export interface KeptFile {
  path: string
  name: string
  ext: string
}
export interface Parcel {
  file: KeptFile
  /** Key of the record that it belongs to. */
  owner: string
  moduleId: string
  typeCode: string
  /** It was on its way before, and nobody has heard what became of it. */
  tried?: true
}

const place = () => `outbox:${session.userId()}:`
const addressOf = (call: string) => `${systemConfig.baseUrl}/api/TBL_YJZH_DANGECASEINFOApi/${call}`
const header = () => ({ Authorization: hazardToken() })

/** Limits the search for a photo that may have arrived: the photos behind it wait for its end. */
const SEARCH_TIMEOUT_MS = 20_000
/** Larger files are compared by size only: comparing the bytes of a long video freezes the page. */
const MAX_COMPARED_BYTES = 20_000_000

/** Whether the server's file at this address is the same as the one on the phone. */
async function isSameFile(address: string, file: Blob, signal: AbortSignal): Promise<boolean> {
  const reply = await fetch(address, { signal })
  const length = reply.headers.get('content-length')
  if (file.size > MAX_COMPARED_BYTES || (length && Number(length) !== file.size)) {
    await reply.body?.cancel()
    return Number(length) === file.size
  }
  const stored = new Uint8Array(await reply.arrayBuffer())
  if (stored.length !== file.size) return false
  const own = new Uint8Array(await file.arrayBuffer())
  return stored.every((byte, at) => byte === own[at])
}
/** Whether the record has the file on the server already. A file that can't be compared counts as missing and is sent. */
async function isThere({ file, owner }: Parcel, signal: AbortSignal): Promise<boolean> {
  const here = await files.read(file.path)
  if (!here) return false
  const list = { url: addressOf('GetImagePath'), method: 'GET', data: { guid: owner }, header: header() } as const
  const reply = await http.request({ ...list, quiet: true, timeout: SEARCH_TIMEOUT_MS })
  const listed: string[] = reply?.data?.Result ?? []
  for (const stored of listed) if (await isSameFile(storedAddress(stored), here, signal).catch(() => false)) return true
  return false
}

/** 'refused': the server will never take it; 'lost': it is nowhere any more. */
async function send({ file, owner, moduleId, typeCode }: Parcel): Promise<'sent' | 'failed' | 'refused' | 'lost'> {
  const form = { Guid: owner, _moduleId: moduleId, _typeCode: typeCode }
  const local = { ...file, type: '', size: 0 }
  const reply = await files.upload(addressOf('ReportMultimedia'), local, form, header())
  if (reply?.statusCode === 413) return 'refused'
  if (!reply && (await isLost(file.path))) return 'lost'
  return reply?.statusCode === 200 && reply.data?.Success !== false ? 'sent' : 'failed'
}

/** Sends what waits, one after the other; tries again later what did not go. */
const outbox = untilDone(async (tries) => {
  if (session.mode !== 'online') return 'done'
  const mine = place()
  const keys = await kept.keys(mine)
  let left = 0
  const lost: KeptFile[] = []
  // After one search that timed out, the other photos are sent without a search: each would take as long.
  let isHanging = false
  for (const key of keys) {
    const parcel = await kept.get<Parcel>(key)
    const signal = AbortSignal.timeout(SEARCH_TIMEOUT_MS)
    // A search that fails must not keep the photo from being sent.
    const arrived = parcel?.tried && !isHanging && (await isThere(parcel, signal).catch(() => false))
    isHanging ||= signal.aborted
    if (!parcel || mine !== place()) continue
    if (!parcel.tried) await kept.setShort(key, { ...parcel, tried: true })
    const outcome = arrived ? 'sent' : await send(parcel)
    if (outcome === 'failed') {
      left++
      continue
    }
    // Another window of the app may have sent it.
    if (outcome === 'lost' && (await kept.get(key))) lost.push(parcel.file)
    if (outcome === 'refused') messages.toast(`文件超过服务器允许的大小：${parcel.file.name}`)
    await kept.remove(key)
    await files.remove(parcel.file.path)
  }
  tellLost(messages, lost)
  if (left && !tries) messages.toast('上传失败！照片已保留，稍后自动重传。', { ms: 3000 })
  return left ? 'left' : 'done'
})
export const sendOutbox = outbox.now

/** Files of the person that are still here. */
export const waitingFiles = async () => (await kept.keys(place())).length

/** Takes files over for a record that was saved. Resolves when they are safe on the phone. */
export async function post(parcels: Parcel[]): Promise<void> {
  const at = Date.now().toString(36)
  for (const [n, parcel] of parcels.entries())
    await kept.setShort(`${place()}${at}:${String(n).padStart(3, '0')}:${NewGuid()}`, parcel)
  void outbox.next()
}
