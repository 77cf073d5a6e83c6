/* The files of the phone: lets the user choose photos and documents, stores them, shows them, and transfers them to and
   from servers. `Files` in types.ts describes the functions, paths.ts the paths. */
import {
  parsePathOrThrow,
  openFolder,
  extensionOfMimeType,
  extensionOf,
  parsePath,
  toViewableMimeType,
  mimeTypeOfExtension,
} from './files/paths'
import { showPicturePreview } from './files/preview'
import { compressPhoto } from './files/compressPhoto'
import { thumbnailOfServerPhoto } from './files/serverThumbnails'
import { revokeThumbnailUrl, deleteThumbnail, thumbnailUrl } from './files/thumbnails'
import type { WriteRequest } from './files/store.worker'
import { effectiveStatus } from './http'
import { messages } from './messages'
import { makeQueue } from './queue'
import type { Files, LocalFile, Reply } from './types'
import { reloadObstacles } from './update'

const STORAGE_FULL = '手机存储空间不足，文件没有保存。请清理空间后重试。'
/** A transfer without progress for this long is aborted. A slow transfer that still moves has no time limit. */
const STALLED_MS = 60_000
/**
 * Large files are written in parts of this size. Writing a video in one piece would need several times as much memory
 * as the video has bytes.
 */
const PART_BYTES = 8_000_000

/** The files under `tmp/`, by path. They last until the next reload. */
const temporaryFiles = new Map<string, File>()
/** Object URLs by file path. They are revoked when the file is removed or replaced. */
const objectUrls = new Map<string, string>()

/**
 * Whether an error means that the phone is full. Some browsers report a full phone as an invalid state or an unknown
 * error.
 */
const isStorageFull = (e: unknown) =>
  e instanceof Error && /quota|InvalidState|UnknownError/i.test(`${e.name} ${e.message}`)

function revokeUrls(path: string): void {
  for (const [key, address] of objectUrls)
    if (key === path || key.startsWith(`${path}/`)) {
      URL.revokeObjectURL(address)
      objectUrls.delete(key)
    }
}

function describeFile(path: string, data: Blob, givenName = ''): LocalFile {
  const name = givenName || path.slice(path.lastIndexOf('/') + 1)
  const ext = extensionOf(name) || extensionOfMimeType(data.type)
  return { path, name, ext, type: data.type || mimeTypeOfExtension(ext), size: data.size }
}

/** Stores a chosen file under a unique path, because two photos may have the same name. */
function addTemporary(file: File): LocalFile {
  const ext = extensionOf(file.name) || extensionOfMimeType(file.type)
  const path = `tmp/${crypto.randomUUID()}${ext && `.${ext}`}`
  temporaryFiles.set(path, file)
  return describeFile(path, file, file.name)
}

/** How long a slow phone may need to return a photo after the user has left the camera. */
const RETURN_TIMEOUT_MS = 60_000

function choose(accept: string, o: { multiple?: boolean; capture?: boolean } = {}): Promise<LocalFile[]> {
  return new Promise((done) => {
    const input = document.createElement('input')
    Object.assign(input, { type: 'file', accept, multiple: !!o.multiple, hidden: true })
    if (o.capture) input.setAttribute('capture', 'environment')
    // `reloadObstacles` contains this function while the user is choosing.
    const isChoosing = () => true
    const allowReload = () => reloadObstacles.delete(isChoosing)
    const end = () => {
      input.remove()
      allowReload()
      done(Array.from(input.files ?? [], addTemporary))
    }
    input.addEventListener('change', end)
    input.addEventListener('cancel', end)
    reloadObstacles.add(isChoosing)
    // Old browsers have no event `cancel`.
    addEventListener('focus', () => setTimeout(allowReload, RETURN_TIMEOUT_MS), { once: true })
    // Put the input into the document. Otherwise some browsers delete it while the user takes a photo.
    document.body.append(input)
    input.click()
  })
}

/** Writes a file under any path of the app, in place of an earlier file there. */
async function write(path: string, data: Blob): Promise<LocalFile> {
  const { folder, name } = parsePathOrThrow(path)
  if (folder[0] === 'tmp') temporaryFiles.set(path, new File([data], name, { type: data.type }))
  else await store(folder, name, data)
  // Revoke the URLs only now: while the file was being written, `url` may have stored a URL of the earlier file.
  revokeUrls(path)
  revokeThumbnailUrl(path)
  return describeFile(path, data)
}

let storeWorker: Worker | undefined
const enqueue = makeQueue()
/** Writes a file in a worker. Before iOS 26, Safari can write files only in a worker. */
const storeByWorker = (order: WriteRequest) =>
  enqueue(
    () =>
      new Promise<void>((done, failed) => {
        storeWorker ??= new Worker(new URL('./files/store.worker.ts', import.meta.url), { type: 'module' })
        storeWorker.onmessage = ({ data: errorText }: MessageEvent<string>) =>
          errorText ? failed(new Error(errorText)) : done()
        storeWorker.onerror = ({ message }) => {
          storeWorker = undefined
          failed(new Error(message))
        }
        storeWorker.postMessage(order)
      }),
  )

/**
 * Writes a file that is not under `tmp/`. If writing fails, `createWritable` keeps the old file, but the worker has
 * already overwritten it.
 */
async function store(folder: string[], name: string, data: Blob): Promise<void> {
  let handle: FileSystemFileHandle | undefined
  let writable: FileSystemWritableFileStream | undefined
  let isIncomplete = false
  try {
    handle = await (await openFolder(folder, true)).getFileHandle(name, { create: true })
    if ('createWritable' in handle) {
      writable = await handle.createWritable()
      for (let at = 0; at < data.size; at += PART_BYTES) await writable.write(data.slice(at, at + PART_BYTES))
      await writable.close()
    } else await storeByWorker({ folder, name, data, part: PART_BYTES })
    // A nearly full iPhone writes only what fits, and still reports success.
    isIncomplete = (await handle.getFile()).size !== data.size
    if (isIncomplete) throw new Error(STORAGE_FULL)
  } catch (e) {
    await writable?.abort().catch(() => undefined)
    // Leave no incomplete or empty file, which would look like a saved one.
    if (isIncomplete || (await handle?.getFile())?.size === 0)
      await (await openFolder(folder)).removeEntry(name).catch(() => undefined)
    throw isStorageFull(e) ? new Error(STORAGE_FULL) : e
  }
}

/**
 * Returns a file; `undefined` if it is missing or unreadable. Since Android 14, the photo picker can give unreadable
 * files. An iPhone in the background can lose all files under `tmp/`: an upload of such a file would send an empty one.
 */
async function read(path: string): Promise<File | undefined> {
  const parsedPath = parsePath(path)
  if (!parsedPath) return undefined
  if (parsedPath.folder[0] === 'tmp') {
    const file = temporaryFiles.get(path)
    const firstByte = file?.slice(0, 1).arrayBuffer()
    return firstByte?.then(
      () => file,
      () => undefined,
    )
  }
  try {
    const file = await (await (await openFolder(parsedPath.folder)).getFileHandle(parsedPath.name)).getFile()
    const type = file.type || mimeTypeOfExtension(extensionOf(path))
    return type === file.type ? file : new File([file], file.name, { type, lastModified: file.lastModified })
  } catch {
    return undefined
  }
}

/** Returns the object URL of a file. `as`: MIME type for the URL, in place of the file's own type. */
async function url(path: string, as?: string): Promise<string> {
  // Begin the key with the file's path, so that `revokeUrls` also finds the URLs with another type.
  const key = as ? `${path}/${as}` : path
  const existingUrl = objectUrls.get(key)
  if (existingUrl) return existingUrl
  const file = await read(path)
  if (!file) return ''
  // Check `objectUrls` again: a second call for the same file may have stored a URL while this call was reading. If
  // this call replaced that URL, nobody would revoke it.
  if (!objectUrls.has(key)) objectUrls.set(key, URL.createObjectURL(as ? new Blob([file], { type: as }) : file))
  return objectUrls.get(key)!
}

function saveAs(address: string, name: string): void {
  const link = document.createElement('a')
  link.href = address
  link.download = name
  link.click()
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** Sends a form with files. Uses XMLHttpRequest, because `fetch` reports no upload progress. */
function postForm(
  address: string,
  body: FormData,
  header: Record<string, string>,
  progress?: (percent: number) => void,
): Promise<Reply | undefined> {
  return new Promise((done) => {
    const request = new XMLHttpRequest()
    let stallTimer: ReturnType<typeof setTimeout>
    const restartStallTimer = () => {
      clearTimeout(stallTimer)
      stallTimer = setTimeout(() => request.abort(), STALLED_MS)
    }
    request.upload.onprogress = ({ loaded, total }) => {
      restartStallTimer()
      progress?.(total ? (loaded / total) * 100 : 0)
    }
    request.onloadend = () => {
      clearTimeout(stallTimer)
      if (!request.status) return done(undefined)
      const lines = request.getAllResponseHeaders().trim().split(/\r?\n/)
      const headers = lines.map((line) => [line.slice(0, line.indexOf(':')), line.slice(line.indexOf(':') + 1).trim()])
      done({
        statusCode: effectiveStatus(request.status, request.responseText),
        data: parseJson(request.responseText),
        header: Object.fromEntries(headers),
        errMsg: 'uploadFile:ok',
        config: { url: address },
      })
    }
    try {
      request.open('POST', address)
      for (const [name, value] of Object.entries(header)) request.setRequestHeader(name, value)
      restartStallTimer()
      request.send(body)
    } catch {
      clearTimeout(stallTimer!)
      done(undefined)
    }
  })
}

async function fetchBlob(
  address: string,
  progress?: (percent: number) => void,
  cancelled?: AbortSignal,
): Promise<Blob | undefined> {
  const stop = new AbortController()
  cancelled?.addEventListener('abort', () => stop.abort())
  let stallTimer = setTimeout(() => stop.abort(), STALLED_MS)
  try {
    const reply = await fetch(address, { signal: stop.signal })
    if (!reply.ok || !reply.body) return undefined
    const total = Number(reply.headers.get('content-length'))
    let loaded = 0
    const counted = reply.body.pipeThrough(
      new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
        transform(part, output) {
          clearTimeout(stallTimer)
          stallTimer = setTimeout(() => stop.abort(), STALLED_MS)
          loaded += part.length
          // Report at most 99 %: `content-length` counts the compressed bytes, so `loaded` can exceed it.
          if (total) progress?.(Math.min(99, (loaded / total) * 100))
          output.enqueue(part)
        },
      }),
    )
    return await new Response(counted, { headers: { 'content-type': reply.headers.get('content-type') ?? '' } }).blob()
  } catch {
    return undefined
  } finally {
    clearTimeout(stallTimer)
  }
}

/**
 * Whether a file begins like a web page. SVG and KML files begin with other elements, perhaps after an XML declaration
 * and comments.
 */
async function isWebPage(data: Blob): Promise<boolean> {
  const start = (await data.slice(0, 2000).text()).replace(/^(\s|<\?xml.*?\?>|<!--.*?-->)+/s, '')
  return /^<(!doctype\s+html|html|head|body|script|meta|title|style|noscript|iframe|center|div|h\d|p)\b/i.test(start)
}

/**
 * Whether photos reach the album of the phone only through the share sheet. On iOS, a downloaded photo doesn't reach
 * the album.
 */
const sharesToAlbum = () => /iPhone|iPad|Macintosh/.test(navigator.userAgent) && navigator.maxTouchPoints > 1

const dataUrlOf = (data: Blob) =>
  new Promise<string>((done) => {
    const reader = new FileReader()
    reader.onloadend = () => done(String(reader.result ?? ''))
    reader.readAsDataURL(data)
  })

export const files: Files = {
  async images({ max, compressed, from, onChosen }) {
    from ??= (['camera', 'album'] as const)[(await messages.sheet(['拍照', '从相册选择'])) ?? -1]
    if (!from) return []
    const chosen = await choose('image/*', from === 'camera' ? { capture: true } : { multiple: max > 1 })
    onChosen?.()
    if (chosen.length > max) messages.toast(`最多选择${max}张图片`)
    const chosenImages = chosen.slice(0, max)
    if (!compressed) return chosenImages
    const compressedImages: LocalFile[] = []
    // This loading indicator blocks the page, because a save during the compression would miss the photos.
    const done = messages.loading('正在处理照片...', true)
    try {
      // Compress one photo at a time, because a phone lacks the memory to decode nine photos at once.
      for (const file of chosenImages) compressedImages.push(await files.compress(file, 0.8))
    } finally {
      done()
    }
    return compressedImages
  },
  video: (from) => choose('video/*', { capture: from === 'camera' }),
  any: (mime = '') => choose(mime),

  async keep(f, folder) {
    const data = await read(f.path)
    if (!data) throw new Error(`No such file: ${f.path}`)
    const copy = await write(`_doc/${folder}/${crypto.randomUUID()}${f.ext && `.${f.ext}`}`, data)
    return { ...copy, name: f.name, ext: f.ext }
  },
  write,
  read,
  async list(folder) {
    const { folder: above, name } =
      folder.replace(/\/$/, '') === '_doc' ? { folder: [], name: '_doc' } : parsePathOrThrow(folder)
    if (above[0] === 'tmp') return []
    try {
      const names: string[] = []
      const entries = (await openFolder([...above, name])) as unknown as { keys(): AsyncIterable<string> }
      for await (const entry of entries.keys()) names.push(entry)
      return names.sort()
    } catch {
      return []
    }
  },
  async remove(path) {
    const parsedPath = parsePath(path)
    if (!parsedPath) return false
    revokeUrls(path)
    await deleteThumbnail(path)
    if (parsedPath.folder[0] === 'tmp') return temporaryFiles.delete(path)
    try {
      await (await openFolder(parsedPath.folder)).removeEntry(parsedPath.name, { recursive: true })
      return true
    } catch {
      return false
    }
  },

  url: (path) => url(path),
  async thumbnail(path, stop) {
    if (parsePath(path)) return (await thumbnailUrl(path, read, store)) || url(path)
    if (/^(data|blob):/.test(path)) return path
    const copy = await thumbnailOfServerPhoto(path, (at, stop) => fetchBlob(at, undefined, stop), stop)
    // Return a data URL, because an object URL would have to be revoked.
    return (copy && (await dataUrlOf(copy))) || path
  },
  async dataUrl(path) {
    const data = await read(path)
    return data ? dataUrlOf(data) : ''
  },
  async compress(f, quality) {
    const data = await read(f.path)
    const smaller = data && (await compressPhoto(data, quality))
    if (!smaller) return f
    const name = f.name.replace(/(\.[^.]*)?$/, '.jpg')
    return { ...(await write(`tmp/${crypto.randomUUID()}.jpg`, smaller)), name }
  },

  preview(list, start = 0) {
    const local = (address: string) => (parsePath(address) ? url(address) : address)
    void Promise.all(list.map(local)).then((shown) => showPicturePreview(shown, Math.max(0, start)))
  },
  open(f) {
    const type = f.type || mimeTypeOfExtension(f.ext)
    const shown = toViewableMimeType(type)
    // If the browser can't show the file, save it as a download. The phone can then open it with a suitable app.
    const canShow = shown && (shown !== 'application/pdf' || navigator.pdfViewerEnabled)
    void url(f.path, canShow ? shown : undefined).then((address) => {
      if (!address) return messages.toast('文件打开失败！')
      if (type.startsWith('image/')) return showPicturePreview([address], 0)
      if (!canShow || !window.open(address, '_blank')) saveAs(address, f.name)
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
    saveAs(await url(f.path), f.name)
    return true
  },

  async upload(address, f, form, header, progress) {
    const data = await read(f.path)
    if (!data) return undefined
    const body = new FormData()
    for (const [name, value] of Object.entries(form)) body.append(name, value)
    body.append('file', data, f.name)
    return postForm(address, body, header, progress)
  },
  async download(address, to, progress) {
    parsePathOrThrow(to)
    const data = await fetchBlob(address, progress)
    // An HTML response to a download of another type is the error page of a firewall or proxy, and must not be stored
    // as the file. Look into the response, because some servers also declare SVG and KML files as HTML.
    const isHtml = data?.type.startsWith('text/html') && !/\.html?$/i.test(to)
    if (!data || (isHtml && (await isWebPage(data)))) return undefined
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
