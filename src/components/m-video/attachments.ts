/* Files of one record on the media server. They go up at once and are bound to the record when it has been saved,
   which may be after the page has closed: nothing here needs the component any more. */
import { reactive, ref } from 'vue'
import { constructionentry, type FileRecord } from '@/common/script/constructionentry'
import { displayAddress } from '@/common/script/displayAddress'
import { tellsAnywhere } from '@/common/script/cutOff'
import { isLost, tellLost } from '@/common/script/lostFiles'
import { session } from '@/common/script/session'
import { LOST_OTHERWISE, untilSent } from '@/common/script/untilSent'
import { NewGuid } from '@/core/ids'
import { files } from '@/platform/files'
import { kept } from '@/platform/kept'
import { usePage } from '@/platform/pages'
import type { LocalFile, Messages } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { extensionOf } from './kinds'
import { bindingOf, credentials, groupFor, uploadFile } from './mediaServer'

export interface Attachment {
  id: number
  /** Address to show, or the path of the local file. */
  imgsrc: string
  name: string
  ext: string
  /** Key of the binding; '' until the server has told it. */
  bussinessGuid: string
  /** 'old': came with the record; 'new': uploaded here, its stored copy not ready then. */
  imgBS: 'old' | 'new' | ''
  /** '' until the groups are known. */
  node: string
  /** Only of files added here. */
  local?: LocalFile
  /** Path of a copy that outlives the app. */
  kept?: string
  /** Name of the group that it was taken for. */
  group?: string
  fileKey?: string
  state?: 'sending' | 'failed' | 'refused'
  percent?: number
}
/** A file that waits for its record, as a draft keeps it: on the server, on the phone, or both. */
export type WaitingFile = Pick<Attachment, 'node' | 'group' | 'name' | 'ext' | 'fileKey' | 'kept'>
export interface Group {
  nodeID: string
  nodeName: string
  files: Attachment[]
}

const top = { at: 'top', ms: 2000 } as const

let made = 0
const stored = (f: FileRecord): Attachment => ({
  id: ++made,
  imgsrc: displayAddress(f.originalFileAddress) || displayAddress(f.transformationFileAddress),
  name: f.filename,
  ext: extensionOf(f.filename),
  bussinessGuid: f.bussinessGuid,
  imgBS: 'old',
  node: f.nodeid,
})

/** The files go up by themselves later: nobody has to choose between waiting for a network and losing them. */
const LATER = () => ({ text: '内容已保存到服务器。附件保留在手机上，有网络后会自动上传。', cancel: '稍后上传' })

/** Files of saved records that are on their way are noted by their record. */
const NOTES = 'binding:'
const placeOf = (owner: string) => `${NOTES}${session.userId()}:${owner}`
/** Between the record and the key of a note: each save has one of its own. */
const NOTE = ':note:'
const underway = new Set<string>()
/** Write those that are underway anew. */
const notes = new Set<() => void>()
const read = async (place: string) => (await kept.get<WaitingFile[]>(place)) ?? []
const write = (place: string, files: WaitingFile[]) => (files.length ? kept.setShort(place, files) : kept.remove(place))

/** Their person wants them no more, also where they are on their way already. */
const deleted: WaitingFile[] = []
const isDeleted = (file: WaitingFile) =>
  deleted.some((one) => (!!one.kept && one.kept === file.kept) || (!!one.fileKey && one.fileKey === file.fileKey))
async function strike(file: WaitingFile): Promise<void> {
  deleted.push(file)
  notes.forEach((note) => note())
  for (const place of await kept.keys(NOTES)) {
    const files = await read(place)
    const left = files.filter((one) => !isDeleted(one))
    if (left.length < files.length && !underway.has(place)) await write(place, left)
  }
}

const dropCopy = ({ kept }: WaitingFile) => void (kept && files.remove(kept))
/** One save may have made several records: a copy stays while the note of another one has nothing else. */
async function dropCopies(sent: WaitingFile[], own: string): Promise<void> {
  const others = (await kept.keys(NOTES)).filter((place) => place !== own)
  const needed = (await Promise.all(others.map(read))).flat().filter(({ fileKey }) => !fileKey)
  for (const file of sent) if (!needed.some((one) => one.kept === file.kept)) dropCopy(file)
}

/** What of a note can still be sent. Its person hears of the rest once. */
async function sendable(place: string, noted: WaitingFile[], says: Messages): Promise<WaitingFile[]> {
  const losses = await Promise.all(noted.map(async ({ fileKey, kept: path }) => !fileKey && (!path || isLost(path))))
  const lost = noted.filter((_, n) => losses[n])
  if (!lost.length) return noted
  const left = noted.filter((_, n) => !losses[n])
  if (await write(place, left)) tellLost(says, lost)
  return left
}

/** What several notes hold, in the first of them from here on. */
async function joined([first = '', ...others]: string[]): Promise<WaitingFile[]> {
  const files = await read(first)
  if (!others.length) return files
  const all = [...files, ...(await Promise.all(others.map(read))).flat()]
  // A full phone leaves the others for the next time.
  if (!(await kept.set(first, all))) return files
  await Promise.all(others.map(kept.remove))
  return all
}
/**
 * What was on its way when the app ended goes on. Whoever puts one record off is not asked about the others: they are
 * tried all the same, since it may have been that one's own fault.
 */
export async function bindLeft(says: Messages): Promise<void> {
  const mine = placeOf('')
  const places = await kept.keys(mine)
  // What is on its way already asks by itself.
  let asks = !underway.size
  const ownerOf = (place: string) => place.slice(mine.length).split(NOTE)[0]!
  for (const owner of new Set(places.map(ownerOf))) {
    const left = places.filter((place) => ownerOf(place) === owner && !underway.has(place))
    for (const place of left) underway.add(place)
    const [first = ''] = left
    const noted = await joined(left)
    const files = mine === placeOf('') ? await sendable(first, noted, says) : []
    if (files.length) asks = (await bindWaiting(files, owner, says, first, asks)) && asks
    for (const place of left) underway.delete(place)
  }
}

/** Files that waited for a record go to it, without a page. Those that are brought twice have one note all the same. */
export function bindWaiting(files: WaitingFile[], owner: string, says: Messages, place = placeOf(owner), asks = true) {
  // Nobody sees the files: the question tells what has failed.
  const nothing = () => {}
  const media = useAttachments(nothing, says, nothing)
  media.resume(files)
  return media.bind(owner, undefined, place, asks)
}

/** `changed`: what waits is to outlive the app, and here it changed. */
export function useAttachments(
  changed?: () => void,
  page: Messages = usePage(),
  tellFailed = () => page.toast('上传失败！', top),
) {
  const groups = ref<Group[]>([])
  const failed = ref(false)
  /** Files added here, in the order of their upload, also after the groups were loaded anew. */
  let added: Attachment[] = []
  const removed: string[] = []
  let generation = 0
  /** One file after the other: on a weak network each then arrives, instead of none. */
  let uploads: Promise<unknown> = Promise.resolve()
  const bound = new Set<Attachment>()
  /** On their way to a record, however long that takes. */
  const taken = new Set<Attachment>()
  const tell = tellsAnywhere()
  /** Those of a saved record that are too large, until their person has read it. */
  const telling: Promise<unknown>[] = []
  let shown = ''

  /** The last reading; one that was overtaken ends with it. */
  let reading: Promise<void>
  const load = (owner: string) => (reading = readGroups(owner))
  async function readGroups(owner: string): Promise<void> {
    const mine = ++generation
    shown = owner
    const reply = await constructionentry.getMediaNodelist(credentials(), {
      nodeMark: systemConfig.nisjbrhc,
      belongID: owner,
    })
    if (mine !== generation) return reading
    failed.value = !reply?.fileNodeDTOs && !groups.value.length
    if (!reply?.fileNodeDTOs) return
    for (const file of added) file.node ||= groupFor(file.group ?? '', reply.fileNodeDTOs)?.nodeID ?? ''
    const listed = reply.fileNodeDTOs.map(({ nodeID }) => nodeID)
    const photos = groupFor('照片', reply.fileNodeDTOs)?.nodeID
    // Those of a report lie in a group that is not listed.
    const groupOf = (f: FileRecord) => (listed.includes(f.nodeid) ? f.nodeid : photos)
    groups.value = reply.fileNodeDTOs.map(({ nodeID, nodeName }) => ({
      nodeID,
      nodeName,
      files: [
        ...(reply.fileBussinessDTOs ?? []).filter((f) => groupOf(f) === nodeID).map(stored),
        // What still waits for its record stays in sight; what has one is in the list above.
        ...added.filter((f) => f.node === nodeID && !bound.has(f)),
      ],
    }))
  }

  async function keepCopy(file: Attachment) {
    // A full phone must not keep the file from the server.
    const copy = await files.keep(file.local!, 'waiting').catch(() => undefined)
    file.kept = copy?.path
    if (!added.includes(file) || bound.has(file)) return dropCopy(file)
    changed!()
    notes.forEach((note) => note())
  }

  const drop = async (file: Attachment) => {
    added = added.filter((f) => f !== file)
    for (const group of groups.value) group.files = group.files.filter((f) => f !== file)
    changed?.()
    await strike(file)
    dropCopy(file)
  }

  function tellTooLarge(file: Attachment) {
    const text = `文件超过服务器允许的大小：${file.name}`
    // Whoever has saved may have left the page.
    if (taken.has(file)) telling.push(tell(text, true).then((read) => (read ? drop(file) : undefined)))
    else page.toast(text, top)
  }

  /** Brings one file onto the server and learns its record there. What has been reached is not done twice. */
  async function send(file: Attachment): Promise<boolean> {
    const local = file.local!
    file.state = 'sending'
    file.percent = 0
    if (!file.node) await load(shown)
    if (!file.node) {
      file.state = 'failed'
      return false
    }
    if (!file.fileKey) {
      const sent = await uploadFile(local, file.node, (percent) => (file.percent = percent))
      if (!sent.key) {
        file.state = sent.tooLarge ? 'refused' : 'failed'
        if (sent.tooLarge) tellTooLarge(file)
        else tellFailed()
        return false
      }
      file.fileKey = sent.key
      changed?.()
      notes.forEach((note) => note())
    }
    const info = await constructionentry.GetMediaInfo(credentials(), file.fileKey)
    if (!info.success || !info.data?.bussinessGuid) {
      file.state = 'failed'
      tellFailed()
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
        id: ++made,
        imgsrc: local.path,
        name: local.name,
        ext: local.ext.toLowerCase(),
        bussinessGuid: '',
        imgBS: '',
        node,
        local,
      })
      added.push(file)
      // The groups may have been loaded anew while the person was choosing.
      groups.value.find((g) => g.nodeID === node)?.files.push(file)
      if (changed) void keepCopy(file)
      void enqueue(file)
    }
  }

  async function remove(file: Attachment) {
    if (!file.bussinessGuid) return drop(file)
    removed.push(file.bussinessGuid)
    const done = await constructionentry.getremovemedia(credentials(), file.bussinessGuid)
    page.toast(done.success ? '删除成功！' : '删除失败！', { at: 'top', ms: 2001 })
    if (done.success) await drop(file)
  }

  /**
   * Binds what was added, or some of it, to a saved record and sends the removals again. `place`: of its note; `asks`
   * whether to try again.
   */
  async function bind(
    owner: string,
    only: (file: WaitingFile) => boolean = () => true,
    place = placeOf(owner) + NOTE + NewGuid(),
    asks = true,
  ): Promise<boolean> {
    let mine = added.filter((file) => !taken.has(file) && only(file))
    if (!mine.length && !removed.length) return true
    // One save may have made several records, and all of them take the files.
    queueMicrotask(() => {
      const refused = mine.filter((file) => file.state === 'refused' && !taken.has(file))
      mine.forEach((file) => taken.add(file))
      // It was said in passing, and the record is saved without them.
      refused.forEach(tellTooLarge)
    })
    const binding = (file: Attachment, guid: string | null) => bindingOf(file.fileKey!, file.node, owner, guid)
    const here = () => mine.filter((f) => added.includes(f) && !isDeleted(f))
    const left = () => here().filter((f) => f.state !== 'refused')
    const isOver = () => !left().length && !removed.length
    const sendAll = async () => {
      await uploads
      for (const file of left()) if (file.state === 'failed') await enqueue(file)
      if (isOver()) return true
      const sent = left().filter((f) => f.fileKey)
      const as = credentials()
      const related = await constructionentry.getAddBusinessInfoAll(
        as,
        sent.map((f) => binding(f, null)),
      )
      if (!related.success) return isOver()
      for (const file of sent) bound.add(file)
      await dropCopies(sent, place)
      const updated = await constructionentry.getUpdataSaveMedia(as, {
        deleteData: removed.join(','),
        addData: sent.filter((f) => f.imgBS === 'new').map((f) => binding(f, '')),
      })
      return updated.success && sent.length === left().length
    }
    const note = () => write(place, described(here()))
    notes.add(note)
    underway.add(place)
    note()
    /** All that is still to do stands in the note. */
    const noted = () => left().length > 0 && left().every((file) => file.kept || file.fileKey)
    const done = await (asks ? untilSent(sendAll, () => (noted() ? LATER() : LOST_OTHERWISE())) : sendAll())
    // The phone may close the app before he has read what was refused.
    if (done) mine = mine.filter(({ state }) => state === 'refused')
    await note()
    await Promise.all(telling)
    notes.delete(note)
    underway.delete(place)
    if (done || noted()) return done
    await kept.remove(place)
    // The next save takes what did not get there.
    mine.forEach((file) => taken.delete(file))
    return false
  }

  /** Files that belong to no record yet. */
  const waiting = () => described(added.filter((file) => !taken.has(file)))
  const described = (list: Attachment[]): WaitingFile[] =>
    list.map(({ node, group, name, ext, fileKey, kept }) => ({
      node,
      name,
      ext,
      fileKey,
      kept,
      group: groups.value.find(({ nodeID }) => nodeID === node)?.nodeName ?? group,
    }))
  /** Takes up what waited when the page was thrown away. */
  function resume(waited: WaitingFile[]) {
    for (const { kept: path = '', ...rest } of waited) {
      if (!path && !rest.fileKey) continue
      // The page's history and what was kept of it may both bring it back.
      if (added.some((one) => (path ? one.kept === path : one.fileKey === rest.fileKey))) continue
      const local = { path, name: rest.name, ext: rest.ext, type: '', size: 0 }
      const own = { id: ++made, imgsrc: path, bussinessGuid: '', imgBS: '' } as const
      const file: Attachment = reactive({ ...rest, ...own, kept: path, local })
      added.push(file)
      groups.value.find((g) => g.nodeID === file.node)?.files.push(file)
      void enqueue(file)
    }
  }

  return { groups, failed, load, add, retry: enqueue, remove, bind, waiting, resume }
}
