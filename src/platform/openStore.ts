/* Opens the IndexedDB databases of the app. While the app is in the background, an iPhone may end all connections to
   them. The page then can't open a database again, but a new frame can. */
import { promisifyRequest, type UseStore } from 'idb-keyval'

/** Name of the one object store in each database. */
const STORE = 'kept'
/** If a new frame doesn't work either, the next one is created after this time. Old frames are removed after it, too. */
const PAUSE_MS = 5000

/** The hidden frame that opens the databases; `undefined`: the page itself does. */
let frame: HTMLIFrameElement | undefined
let nextFrameAt = 0
const databases = new Map<string, Promise<IDBDatabase>>()

function open(name: string): Promise<IDBDatabase> {
  const request = (frame?.contentWindow ?? globalThis).indexedDB.open(name)
  request.onupgradeneeded = () => request.result.createObjectStore(STORE)
  const database = promisifyRequest(request)
  databases.set(name, database)
  database.catch(() => databases.delete(name))
  return database
}

function moveToNewFrame(): void {
  const oldFrame = frame
  frame = document.createElement('iframe')
  frame.hidden = true
  document.body.append(frame)
  databases.clear()
  nextFrameAt = Date.now() + PAUSE_MS
  // Transactions may still be running in the old frame.
  setTimeout(() => oldFrame?.remove(), PAUSE_MS)
}

/**
 * Returns a function that runs a transaction. If the transaction fails, although the phone has room, the function runs
 * it once more on a new connection.
 */
export const openStore =
  (name: string): UseStore =>
  async (mode, use) => {
    const run = async () => use((await (databases.get(name) ?? open(name))).transaction(STORE, mode).objectStore(STORE))
    const firstFrame = frame
    try {
      return await run()
    } catch (error) {
      // The text begins with the name of the error. Errors from a frame are no instances of this page's `DOMException`.
      if (/^Quota/.test(String(error))) throw error
      if (frame === firstFrame) {
        if (Date.now() < nextFrameAt) throw error
        moveToNewFrame()
      }
      const result = await run()
      nextFrameAt = 0
      return result
    }
  }
