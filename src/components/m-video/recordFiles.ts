/* The files of a saved record as tiles: those that the server has, and those that the outbox has not uploaded yet. */
import { shallowRef, watch } from 'vue'
import { hazardApi } from '@/common/hazard/hazardApi'
import { hazardServerFileUrl } from '@/common/script/fileUrls'
import { hazardToken } from '@/common/script/hazardToken'
import { findPendingFiles, listPendingFiles, settledFileCount, type StoredFile } from '@/common/script/outbox'
import type { MediaTile } from './MediaTiles.vue'

/** Reads the files of a record from the hazard back-end. Returns `undefined` if they could not be read. */
async function readFiles(recordKey: string): Promise<MediaTile[] | undefined> {
  const reply = await hazardApi.getMedia(hazardToken(), recordKey)
  if (!reply?.Success) return undefined
  // Each entry is a text of the form "path;key;extension".
  return (reply.Result ?? []).map((file) => {
    const [, id = '', ext = ''] = file.split(';')
    return { id, src: hazardServerFileUrl(file), ext: ext.toLowerCase() }
  })
}

const toTile = ({ path, name, ext }: StoredFile): MediaTile => ({ id: path, src: path, name, ext, state: 'sending' })

/** Loads the files of a record, and loads them again when the outbox has uploaded a file. */
export function useRecordFiles(recordKey: () => string, read = readFiles) {
  const uploaded = shallowRef<MediaTile[]>([])
  const waiting = shallowRef<MediaTile[]>([])
  const state = shallowRef<'loading' | 'ready' | 'failed'>('ready')
  let shownKey = ''
  let latestLoad = 0
  async function load() {
    const thisLoad = ++latestLoad
    const key = recordKey()
    if (key !== shownKey) uploaded.value = waiting.value = []
    shownKey = key
    state.value = key ? 'loading' : 'ready'
    if (!key) return
    // Show the files on their way at once: on a weak line, the requests below take up to a minute.
    const listed = (await listPendingFiles(key)).map(toTile)
    if (thisLoad !== latestLoad) return
    const isIn = (tiles: MediaTile[], { id }: MediaTile) => tiles.some((tile) => tile.id === id)
    waiting.value = [...waiting.value.filter((tile) => !isIn(listed, tile)), ...listed]
    // The server's list may now have a file that is still shown as waiting. So change both lists together.
    const [found, pendingFiles] = await Promise.all([read(key), findPendingFiles(key)])
    if (thisLoad !== latestLoad) return
    const pending = pendingFiles.map(toTile)
    // Without the server's list, keep showing the files that were uploaded meanwhile.
    const arrived = found ? [] : waiting.value.filter((tile) => !isIn(pending, tile))
    waiting.value = [...arrived.map((tile) => ({ ...tile, state: undefined })), ...pending]
    if (found) uploaded.value = found
    state.value = found ? 'ready' : 'failed'
  }
  watch([recordKey, settledFileCount], load, { immediate: true })
  return { uploaded, waiting, state, load }
}
