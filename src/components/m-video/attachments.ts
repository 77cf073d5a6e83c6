/* Files of one record on the media server. They go up at once and are bound to the record when it has been saved,
   which may be after the page has closed: nothing here needs the component any more. */
import { reactive, ref } from 'vue'
import { constructionentry, type FileRecord } from '@/common/script/constructionentry'
import { displayAddress } from '@/common/script/displayAddress'
import { messages } from '@/platform/messages'
import type { LocalFile } from '@/platform/types'
import { systemConfig } from '@/static/config/systemConfig'
import { extensionOf } from './kinds'
import { bindingOf, credentials, uploadFile } from './mediaServer'
import { untilSent } from './untilSent'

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
  node: string
  /** Only of files added here. */
  local?: LocalFile
  fileKey?: string
  state?: 'sending' | 'failed' | 'refused'
  percent?: number
}
/** A file on the server that waits for its record, as a draft keeps it. */
export type WaitingFile = Pick<Attachment, 'node' | 'name' | 'ext' | 'fileKey'>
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

export function useAttachments() {
  const groups = ref<Group[]>([])
  const failed = ref(false)
  /** Files added here, in the order of their upload, also after the groups were loaded anew. */
  let added: Attachment[] = []
  const removed: string[] = []
  let generation = 0
  /** One file after the other: on a weak network each then arrives, instead of none. */
  let uploads: Promise<unknown> = Promise.resolve()
  const bound = new Set<Attachment>()

  async function load(owner: string) {
    const mine = ++generation
    const reply = await constructionentry.getMediaNodelist(credentials(), {
      nodeMark: systemConfig.nisjbrhc,
      belongID: owner,
    })
    if (mine !== generation) return
    failed.value = !reply?.fileNodeDTOs && !groups.value.length
    if (!reply?.fileNodeDTOs) return
    groups.value = reply.fileNodeDTOs.map(({ nodeID, nodeName }) => ({
      nodeID,
      nodeName,
      files: [
        ...(reply.fileBussinessDTOs ?? []).filter((f) => f.nodeid === nodeID).map(stored),
        // What still waits for its record stays in sight; what has one is in the list above.
        ...added.filter((f) => f.node === nodeID && !bound.has(f)),
      ],
    }))
  }

  const drop = (file: Attachment) => {
    added = added.filter((f) => f !== file)
    for (const group of groups.value) group.files = group.files.filter((f) => f !== file)
  }

  /** Brings one file onto the server and learns its record there. What has been reached is not done twice. */
  async function send(file: Attachment): Promise<boolean> {
    const local = file.local!
    file.state = 'sending'
    file.percent = 0
    if (!file.fileKey) {
      const sent = await uploadFile(local, file.node, (percent) => (file.percent = percent))
      if (!sent.key) {
        file.state = sent.tooLarge ? 'refused' : 'failed'
        messages.toast(sent.tooLarge ? `文件超过服务器允许的大小：${file.name}` : '上传失败！', top)
        return false
      }
      file.fileKey = sent.key
    }
    const info = await constructionentry.GetMediaInfo(credentials(), file.fileKey)
    if (!info.success || !info.data?.bussinessGuid) {
      file.state = 'failed'
      messages.toast('上传失败！', top)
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
      void enqueue(file)
    }
  }

  async function remove(file: Attachment) {
    if (!file.bussinessGuid) return drop(file)
    removed.push(file.bussinessGuid)
    const done = await constructionentry.getremovemedia(credentials(), file.bussinessGuid)
    messages.toast(done.success ? '删除成功！' : '删除失败！', { at: 'top', ms: 2001 })
    if (done.success) drop(file)
  }

  /** Binds what was added to a saved record and sends the removals again. */
  async function bind(owner: string): Promise<boolean> {
    const mine = [...added]
    const binding = (file: Attachment, guid: string | null) => bindingOf(file.fileKey!, file.node, owner, guid)
    const left = () => mine.filter((f) => added.includes(f) && f.state !== 'refused')
    const send = async () => {
      const release = messages.loading('上传中...')
      try {
        await uploads
        for (const file of left()) if (file.state === 'failed') await enqueue(file)
        const sent = left().filter((f) => f.fileKey)
        const as = credentials()
        const related = await constructionentry.getAddBusinessInfoAll(
          as,
          sent.map((f) => binding(f, null)),
        )
        if (!related.success) return !left().length && !removed.length
        sent.forEach((f) => bound.add(f))
        const updated = await constructionentry.getUpdataSaveMedia(as, {
          deleteData: removed.join(','),
          addData: sent.filter((f) => f.imgBS === 'new').map((f) => binding(f, '')),
        })
        return updated.success && sent.length === left().length
      } finally {
        release()
      }
    }
    return untilSent(send, '有附件还没有保存到服务器，请检查网络后重试。')
  }

  /** Files that belong to no record yet. */
  const waiting = (): WaitingFile[] =>
    added.filter((file) => !bound.has(file)).map(({ node, name, ext, fileKey }) => ({ node, name, ext, fileKey }))
  /** Takes up what waited when the page was thrown away; only what had reached the server is still there. */
  function resume(files: WaitingFile[]) {
    for (const waited of files) {
      if (!waited.fileKey) continue
      const file: Attachment = reactive({ ...waited, id: ++made, imgsrc: '', bussinessGuid: '', imgBS: '' })
      added.push(file)
      groups.value.find((g) => g.nodeID === file.node)?.files.push(file)
      void enqueue(file)
    }
  }

  return { groups, failed, load, add, retry: enqueue, remove, bind, waiting, resume }
}
