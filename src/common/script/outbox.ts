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

/** Only what is as large: nobody waits for another film. */
async function readStored(address: string, size: number): Promise<Uint8Array | undefined> {
  const reply = await fetch(address, { signal: AbortSignal.timeout(60_000) })
  const length = reply.headers.get('content-length')
  if (!length || Number(length) === size) return new Uint8Array(await reply.arrayBuffer())
  await reply.body?.cancel()
  return undefined
}
/** The same file lies with its record. What can't be compared is sent. */
async function isThere({ file, owner }: Parcel): Promise<boolean> {
  const here = await files.read(file.path)
  if (!here) return false
  const list = { url: addressOf('GetImagePath'), method: 'GET', data: { guid: owner }, header: header() } as const
  const listed: string[] = (await http.request({ ...list, quiet: true }))?.data?.Result ?? []
  for (const stored of listed) {
    const there = await readStored(storedAddress(stored), here.size).catch(() => undefined)
    if (there?.length !== here.size) continue
    const mine = new Uint8Array(await here.arrayBuffer())
    if (there.every((byte, n) => byte === mine[n])) return true
  }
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
  for (const key of keys) {
    const parcel = await kept.get<Parcel>(key)
    // Nothing that is wrong with the look holds it up.
    const arrived = parcel?.tried && (await isThere(parcel).catch(() => false))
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
