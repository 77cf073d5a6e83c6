/* Writes a file where only a worker may: on iPhones before iOS 26. Answers with what went wrong, or nothing. */
import { directory } from './folders'

export interface Order {
  folder: string[]
  name: string
  data: Blob
  /** So much is in memory at once. */
  part: number
}

onmessage = async ({ data: { folder, name, data, part } }: MessageEvent<Order>) => {
  let out: FileSystemSyncAccessHandle | undefined
  let trouble = ''
  try {
    out = await (await (await directory(folder)).getFileHandle(name)).createSyncAccessHandle()
    out.truncate(0)
    // Older browsers do not take a buffer as it is.
    for (let at = 0; at < data.size; at += part)
      out.write(new Uint8Array(await data.slice(at, at + part).arrayBuffer()), { at })
    out.flush()
  } catch (e) {
    trouble = String(e)
    // What did not fit gives its room back; an empty file is removed.
    out?.truncate(0)
  } finally {
    out?.close()
    postMessage(trouble)
  }
}
