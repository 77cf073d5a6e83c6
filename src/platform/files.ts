import { demand, directory, extensionFor, extensionOf, placeOf, shownAs, typeOf } from './files/folders'
import { showPreview } from './files/preview'
import { shrink } from './files/shrink'
import { smallOfServed } from './files/served'
import { forgetSmall, removeSmall, smallOf } from './files/small'
import type { Order } from './files/store.worker'
import { statusOf } from './http'
import { messages } from './messages'
import { makeQueue } from './queue'
import type { Files, LocalFile, Reply } from './types'

const FULL = '手机存储空间不足，文件没有保存。请清理空间后重试。'
/** A transfer that has not moved for so long is given up; a large video may take as long as it needs. */
const STALLED_MS = 60_000
/** A film that is written in one piece takes several times its size of memory. */
const PART = 8_000_000

/** Files that last until the next reload, by path. */
const passing = new Map<string, File>()
/** Addresses handed out, by path: freed with the file. */
const addresses = new Map<string, string>()

/** A disk that is full to the last byte says only that a file's state is another one, or nothing that is known. */
const isFull = (e: unknown) => e instanceof Error && /quota|InvalidState|UnknownError/i.test(`${e.name} ${e.message}`)

function forget(path: string): void {
  for (const [known, address] of addresses)
    if (known === path || known.startsWith(`${path}/`)) {
      URL.revokeObjectURL(address)
      addresses.delete(known)
    }
}

function record(path: string, data: Blob, given = ''): LocalFile {
  const name = given || path.slice(path.lastIndexOf('/') + 1)
  const ext = extensionOf(name) || extensionFor(data.type)
  return { path, name, ext, type: data.type || typeOf(ext), size: data.size }
}

/** A chosen file under a name of its own: two pictures may both be called image.jpg. */
function take(file: File): LocalFile {
  const ext = extensionOf(file.name) || extensionFor(file.type)
  const path = `tmp/${crypto.randomUUID()}${ext && `.${ext}`}`
  passing.set(path, file)
  return record(path, file, file.name)
}

function choose(accept: string, o: { multiple?: boolean; capture?: boolean } = {}): Promise<LocalFile[]> {
  return new Promise((done) => {
    const input = document.createElement('input')
    Object.assign(input, { type: 'file', accept, multiple: !!o.multiple, hidden: true })
    if (o.capture) input.setAttribute('capture', 'environment')
    const end = () => {
      input.remove()
      done(Array.from(input.files ?? [], take))
    }
    input.addEventListener('change', end)
    input.addEventListener('cancel', end)
    // Some browsers forget an input that stands in no document while the camera is open.
    document.body.append(input)
    input.click()
  })
}

async function write(path: string, data: Blob): Promise<LocalFile> {
  const { folder, name } = demand(path)
  if (folder[0] === 'tmp') passing.set(path, new File([data], name, { type: data.type }))
  else await store(folder, name, data)
  forget(path)
  forgetSmall(path)
  return record(path, data)
}

let writer: Worker | undefined
const inTurn = makeQueue()
/** Before iOS 26 only a worker may write. */
const storeByWorker = (order: Order) =>
  inTurn(
    () =>
      new Promise<void>((done, failed) => {
        writer ??= new Worker(new URL('./files/store.worker.ts', import.meta.url), { type: 'module' })
        writer.onmessage = ({ data: trouble }: MessageEvent<string>) => (trouble ? failed(new Error(trouble)) : done())
        writer.onerror = ({ message }) => {
          writer = undefined
          failed(new Error(message))
        }
        writer.postMessage(order)
      }),
  )

/** Written beside the old file and put in its place at the end, where a page may write. */
async function store(folder: string[], name: string, data: Blob): Promise<void> {
  let handle: FileSystemFileHandle | undefined
  let out: FileSystemWritableFileStream | undefined
  let isPart = false
  try {
    handle = await (await directory(folder, true)).getFileHandle(name, { create: true })
    if ('createWritable' in handle) {
      out = await handle.createWritable()
      for (let at = 0; at < data.size; at += PART) await out.write(data.slice(at, at + PART))
      await out.close()
    } else await storeByWorker({ folder, name, data, part: PART })
    // An iPhone that is nearly full keeps what fits, and reports success.
    isPart = (await handle.getFile()).size !== data.size
    if (isPart) throw new Error(FULL)
  } catch (e) {
    await out?.abort().catch(() => undefined)
    // A new file would stay behind empty.
    if (isPart || (await handle?.getFile())?.size === 0)
      await (await directory(folder)).removeEntry(name).catch(() => undefined)
    throw isFull(e) ? new Error(FULL) : e
  }
}

async function read(path: string): Promise<File | undefined> {
  const place = placeOf(path)
  if (!place) return undefined
  if (place.folder[0] === 'tmp') return passing.get(path)
  try {
    const file = await (await (await directory(place.folder)).getFileHandle(place.name)).getFile()
    const type = file.type || typeOf(extensionOf(path))
    return type === file.type ? file : new File([file], file.name, { type, lastModified: file.lastModified })
  } catch {
    return undefined
  }
}

/** `as`: of this type, whatever the file says of itself. */
async function url(path: string, as?: string): Promise<string> {
  // Freed with the file, like all that lies below its path.
  const key = as ? `${path}/${as}` : path
  const known = addresses.get(key)
  if (known) return known
  const file = await read(path)
  if (!file) return ''
  // Asked for twice at once: the second address would never be freed.
  if (!addresses.has(key)) addresses.set(key, URL.createObjectURL(as ? new Blob([file], { type: as }) : file))
  return addresses.get(key)!
}

function save(address: string, name: string): void {
  const link = document.createElement('a')
  link.href = address
  link.download = name
  link.click()
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** The older request type, because only it tells how much of an upload has left the phone. */
function send(
  address: string,
  body: FormData,
  header: Record<string, string>,
  progress?: (percent: number) => void,
): Promise<Reply | undefined> {
  return new Promise((done) => {
    const request = new XMLHttpRequest()
    let stalled: ReturnType<typeof setTimeout>
    const moved = () => {
      clearTimeout(stalled)
      stalled = setTimeout(() => request.abort(), STALLED_MS)
    }
    request.upload.onprogress = ({ loaded, total }) => {
      moved()
      progress?.(total ? (loaded / total) * 100 : 0)
    }
    request.onloadend = () => {
      clearTimeout(stalled)
      if (!request.status) return done(undefined)
      const lines = request.getAllResponseHeaders().trim().split(/\r?\n/)
      const headers = lines.map((line) => [line.slice(0, line.indexOf(':')), line.slice(line.indexOf(':') + 1).trim()])
      done({
        statusCode: statusOf(request.status, request.responseText),
        data: parsed(request.responseText),
        header: Object.fromEntries(headers),
        errMsg: 'uploadFile:ok',
        config: { url: address },
      })
    }
    try {
      request.open('POST', address)
      for (const [name, value] of Object.entries(header)) request.setRequestHeader(name, value)
      moved()
      request.send(body)
    } catch {
      clearTimeout(stalled!)
      done(undefined)
    }
  })
}

async function fetched(
  address: string,
  progress?: (percent: number) => void,
  unwanted?: AbortSignal,
): Promise<Blob | undefined> {
  const stop = new AbortController()
  unwanted?.addEventListener('abort', () => stop.abort())
  let stalled = setTimeout(() => stop.abort(), STALLED_MS)
  try {
    const reply = await fetch(address, { signal: stop.signal })
    if (!reply.ok || !reply.body) return undefined
    const total = Number(reply.headers.get('content-length'))
    let loaded = 0
    const counted = reply.body.pipeThrough(
      new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
        transform(part, out) {
          clearTimeout(stalled)
          stalled = setTimeout(() => stop.abort(), STALLED_MS)
          loaded += part.length
          // A packed reply is longer than its header says.
          if (total) progress?.(Math.min(99, (loaded / total) * 100))
          out.enqueue(part)
        },
      }),
    )
    return await new Response(counted, { headers: { 'content-type': reply.headers.get('content-type') ?? '' } }).blob()
  } catch {
    return undefined
  } finally {
    clearTimeout(stalled)
  }
}

/** Only here does a download not reach the pictures. */
const sharesToAlbum = () => /iPhone|iPad|Macintosh/.test(navigator.userAgent) && navigator.maxTouchPoints > 1

const dataUrlOf = (data: Blob) =>
  new Promise<string>((done) => {
    const reader = new FileReader()
    reader.onloadend = () => done(String(reader.result ?? ''))
    reader.readAsDataURL(data)
  })

export const files: Files = {
  async images({ max, compressed, from }) {
    from ??= (['camera', 'album'] as const)[(await messages.sheet(['拍照', '从相册选择'])) ?? -1]
    if (!from) return []
    const chosen = await choose('image/*', from === 'camera' ? { capture: true } : { multiple: max > 1 })
    if (chosen.length > max) messages.toast(`最多选择${max}张图片`)
    const taken = chosen.slice(0, max)
    if (!compressed) return taken
    const made: LocalFile[] = []
    // Whoever saves at once would save without them.
    const done = messages.loading('正在处理照片...', true)
    try {
      // One after the other: a phone has not the memory to open nine pictures at once.
      for (const file of taken) made.push(await files.compress(file, 0.8))
    } finally {
      done()
    }
    return made
  },
  video: (from) => choose('video/*', { capture: from === 'camera' }),
  any: (mime = '') => choose(mime),

  async keep(f, folder) {
    const data = await read(f.path)
    if (!data) throw new Error(`No such file: ${f.path}`)
    const kept = await write(`_doc/${folder}/${crypto.randomUUID()}${f.ext && `.${f.ext}`}`, data)
    return { ...kept, name: f.name, ext: f.ext }
  },
  write,
  read,
  async list(folder) {
    const { folder: above, name } = folder.replace(/\/$/, '') === '_doc' ? { folder: [], name: '_doc' } : demand(folder)
    if (above[0] === 'tmp') return []
    try {
      const names: string[] = []
      const entries = (await directory([...above, name])) as unknown as { keys(): AsyncIterable<string> }
      for await (const entry of entries.keys()) names.push(entry)
      return names.sort()
    } catch {
      return []
    }
  },
  async remove(path) {
    const place = placeOf(path)
    if (!place) return false
    forget(path)
    await removeSmall(path)
    if (place.folder[0] === 'tmp') return passing.delete(path)
    try {
      await (await directory(place.folder)).removeEntry(place.name, { recursive: true })
      return true
    } catch {
      return false
    }
  },

  url: (path) => url(path),
  async small(path, stop) {
    if (placeOf(path)) return (await smallOf(path, read, store)) || url(path)
    if (/^(data|blob):/.test(path)) return path
    const copy = await smallOfServed(path, (at, stop) => fetched(at, undefined, stop), stop)
    // As text, which nobody has to free.
    return (copy && (await dataUrlOf(copy))) || path
  },
  async dataUrl(path) {
    const data = await read(path)
    return data ? dataUrlOf(data) : ''
  },
  async compress(f, quality) {
    const data = await read(f.path)
    const made = data && (await shrink(data, quality))
    if (!made) return f
    const name = f.name.replace(/(\.[^.]*)?$/, '.jpg')
    return { ...(await write(`tmp/${crypto.randomUUID()}.jpg`, made)), name }
  },

  preview(list, start = 0) {
    const local = (address: string) => (placeOf(address) ? url(address) : address)
    void Promise.all(list.map(local)).then((shown) => showPreview(shown, Math.max(0, start)))
  },
  open(f) {
    const type = f.type || typeOf(f.ext)
    const shown = shownAs(type)
    // What the browser cannot show goes to the phone's downloads, which opens it with the fitting app.
    const shows = shown && (shown !== 'application/pdf' || navigator.pdfViewerEnabled)
    void url(f.path, shows ? shown : undefined).then((address) => {
      if (!address) return messages.toast('文件打开失败！')
      if (type.startsWith('image/')) return showPreview([address], 0)
      if (!shows || !window.open(address, '_blank')) save(address, f.name)
    })
  },
  async toAlbum(f) {
    const data = await read(f.path)
    if (!data) return false
    if (sharesToAlbum()) {
      const shared = { files: [new File([data], f.name, { type: data.type })] }
      if (navigator.canShare?.(shared))
        return navigator.share(shared).then(
          () => true,
          () => false,
        )
    }
    save(await url(f.path), f.name)
    return true
  },

  async upload(address, f, form, header, progress) {
    const data = await read(f.path)
    if (!data) return undefined
    const body = new FormData()
    for (const [name, value] of Object.entries(form)) body.append(name, value)
    body.append('file', data, f.name)
    return send(address, body, header, progress)
  },
  async download(address, to, progress) {
    demand(to)
    const data = await fetched(address, progress)
    // A web page in place of a file, unless one was asked for.
    const isPage = data?.type.startsWith('text/html') && !/\.html?$/i.test(to)
    if (!data || (isPage && statusOf(200, await data.slice(0, 99).text()) !== 200)) return undefined
    try {
      const file = await write(to, data)
      progress?.(100)
      return file
    } catch (e) {
      void messages.dialog({ title: '提示', text: e instanceof Error ? e.message : String(e), cancel: false })
      return undefined
    }
  },
}
