/* Writes a file on iPhones before iOS 26, where only a worker can write files. Posts the error message, or '' after
   a success. */
import { openFolder } from './paths'

export interface WriteRequest {
  folder: string[]
  name: string
  data: Blob
  /** Number of bytes that are read into memory at once. */
  part: number
}

onmessage = async ({ data: { folder, name, data, part } }: MessageEvent<WriteRequest>) => {
  let out: FileSystemSyncAccessHandle | undefined
  let error = ''
  try {
    out = await (await (await openFolder(folder)).getFileHandle(name)).createSyncAccessHandle()
    out.truncate(0)
    // Older browsers accept only a typed array here, not an ArrayBuffer.
    for (let at = 0; at < data.size; at += part)
      out.write(new Uint8Array(await data.slice(at, at + part).arrayBuffer()), { at })
    out.flush()
  } catch (e) {
    error = String(e)
    // Free the space of an incomplete file. The caller removes the empty file.
    out?.truncate(0)
  } finally {
    out?.close()
    postMessage(error)
  }
}
