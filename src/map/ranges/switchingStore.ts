/*
 * Decides whether the range map reads and saves ranges on the server or on the phone. `currentStore` is one of the two,
 * and changes only here:
 *
 * | when                                                              | function               | `currentStore` then  |
 * | ----------------------------------------------------------------- | ---------------------- | -------------------- |
 * | the map opens                                                     | `createSwitchingStore` | the phone if offline |
 * | the user opens a layer                                            | `load`                 | see `LayerSource`    |
 * | the app is offline when the user opens or saves a layer           | `moveToPhoneIfOffline` | the phone            |
 * | the server does not respond, and the user continues offline       | `offerToMoveToPhone`   | the phone            |
 * | the user restores a draft that was drawn offline                  | `switchForDraft`       | the phone            |
 * | the user saves a layer that had no records, and the app is online | `returnToServer`       | the server           |
 *
 * A new point on the phone and another point on the server can have the same code. `compareWithNewPoint` says which of
 * the two this map shows:
 *
 * - 'same': the new point. Its ranges stay on the phone until its upload, which may give the point another code.
 * - 'other': the point on the server. The phone can't store its ranges, because the upload would give them to the new
 *   point. So offline, the user can neither load nor save them.
 */
import type { NewPointComparison, RangeHostFunctions, RangeLayer } from '@/core/ranges'
import type { FrameBridge } from '@/platform/types'
import type { RangeDraft } from './draftAutosave'
import type { StoredRecord } from './rangeRecords'
import {
  createPhoneStore,
  createPhoneStoreAfterOnline,
  createServerStore,
  toPhoneRows,
  type RangeHandover,
  type RangeStore,
} from './rangeStores'

export type SwitchingStore = ReturnType<typeof createSwitchingStore>

/**
 * Where a load reads a layer:
 *
 * - `server`: from the server.
 * - `nowhere`: the app is offline, and the phone can't have ranges of this point.
 * - `pendingOnPhone`: from the phone, which has ranges that are not uploaded yet.
 * - `phoneOffline`: from the phone, because the app is offline.
 * - `currentStore`: from where the map has read until now. A map that was opened offline stays on the phone when the
 *   app is online again, until a save calls `returnToServer`.
 */
type LayerSource = 'server' | 'nowhere' | 'pendingOnPhone' | 'phoneOffline' | 'currentStore'

/** Returns a store that changes between the server and the phone while the map is open. */
export function createSwitchingStore(bridge: FrameBridge, handover: RangeHandover) {
  const host = () => bridge.self.options.host as RangeHostFunctions | undefined
  const serverStore = createServerStore(handover, bridge.messages)
  /** A map that was opened offline begins with `createPhoneStore`, and uses this store after the first change. */
  const phoneStore = createPhoneStoreAfterOnline(handover, bridge.db)
  /** 'unknown' also if the host page is of an earlier version. */
  const compareWithNewPoint = async (): Promise<NewPointComparison> =>
    (await host()?.compareWithNewPoint?.()) ?? 'unknown'
  const findPendingOfOthers = async () => (await host()?.findPendingOfOthers()) ?? []
  let currentStore: RangeStore = handover.loginflag
    ? serverStore
    : createPhoneStore(handover, bridge.db, findPendingOfOthers)
  const usesServer = () => currentStore === serverStore
  /** Layers that were read from the server, except those whose records could not be copied to the phone. */
  const layersFromServer = new Set<RangeLayer>()
  /** The server's records of these layers, until `moveToPhone` copies them to the phone. */
  const uncopiedRecords = new Map<RangeLayer, StoredRecord[]>()
  function noteUncopied(layer: RangeLayer, records: StoredRecord[]) {
    layersFromServer.add(layer)
    uncopiedRecords.set(layer, records)
  }

  /**
   * Copies the server's records to the phone and continues there. With these copies the later upload changes the
   * server's records instead of creating new ones. `records`: those of the current layer; `undefined` while it is
   * loading. Returns `false` if the phone can't store them. A failure for another layer does not count.
   */
  async function moveToPhone(currentLayer: RangeLayer, records?: StoredRecord[]): Promise<boolean> {
    if ((await compareWithNewPoint()) === 'other') return false
    if (records) noteUncopied(currentLayer, records)
    for (const layer of new Set([currentLayer, ...uncopiedRecords.keys()])) {
      const isCopied = await host()?.saveOnPhone(toPhoneRows(handover, layer, uncopiedRecords.get(layer) ?? []))
      if (!isCopied && layer === currentLayer) return false
      if (!isCopied) layersFromServer.delete(layer)
      uncopiedRecords.delete(layer)
    }
    currentStore = phoneStore
    return true
  }
  /** Call this before a load or save. Returns `false` if the app is offline and the phone can't store the records. */
  async function moveToPhoneIfOffline(layer: RangeLayer, records?: StoredRecord[]): Promise<boolean> {
    if (!host()?.isOffline()) return true
    if (usesServer()) return moveToPhone(layer, records)
    // The current layer is from the phone, but layers that were shown before it may not be copied yet.
    return !uncopiedRecords.size || moveToPhone(layer)
  }
  /** Call this if the server did not respond. Returns `true` if the user continues offline, on the phone. */
  async function offerToMoveToPhone(layer: RangeLayer, records?: StoredRecord[]): Promise<boolean> {
    if (!usesServer() || !(await host()?.continueOffline())) return false
    if (await moveToPhone(layer, records)) return true
    if ((await compareWithNewPoint()) === 'other') await reportNotPossibleOffline()
    return false
  }
  async function reportNotPossibleOffline() {
    const text = '手机上有统一编号相同的灾害点还没有上传，所以离线时不能查看和保存这里的范围。请恢复在线后再试。'
    await bridge.messages.dialog({ title: '提示', text, ok: '知道了', cancel: false })
  }

  async function chooseSource(layer: RangeLayer, comparison: NewPointComparison): Promise<LayerSource> {
    const isOffline = host()?.isOffline()
    if (comparison === 'other') return isOffline ? 'nowhere' : 'server'
    if (isOffline) return 'phoneOffline'
    const wasOpenedOffline = !handover.loginflag
    if (wasOpenedOffline || !host()) return 'currentStore'
    const isPending = comparison === 'same' || (await host()!.isPending(layer))
    return isPending ? 'pendingOnPhone' : 'server'
  }

  return {
    usesServer,
    moveToPhoneIfOffline,
    offerToMoveToPhone,

    /**
     * Loads a layer. The next save then goes to the same place, unless `returnToServer` or `moveToPhoneIfOffline` changes
     * it. `isOutdated`: whether the user has chosen another layer meanwhile.
     */
    async load(layer: RangeLayer, isOutdated: () => boolean): Promise<StoredRecord[] | undefined> {
      const comparison = await compareWithNewPoint()
      if (isOutdated()) return undefined
      const source = await chooseSource(layer, comparison)
      if (isOutdated()) return undefined
      switch (source) {
        case 'nowhere':
          currentStore = serverStore
          await reportNotPossibleOffline()
          return undefined
        case 'server':
          currentStore = serverStore
          break
        case 'pendingOnPhone':
          currentStore = phoneStore
          bridge.messages.toast('这是手机上还没有上传的范围')
          break
        case 'phoneOffline':
          // If the phone can't store the records, the map continues to read from the server.
          await moveToPhoneIfOffline(layer)
          if (isOutdated()) return undefined
          break
        case 'currentStore':
      }
      const records = await currentStore.load(layer)
      if (records || isOutdated()) return records
      return (await offerToMoveToPhone(layer)) ? currentStore.load(layer) : undefined
    },
    reload: (...parameters: Parameters<RangeStore['reload']>) => currentStore.reload(...parameters),
    save: (...parameters: Parameters<RangeStore['save']>) => currentStore.save(...parameters),
    resultMessage: (saved: boolean, isNew: boolean) => currentStore.resultMessage(saved, isNew),

    /** Remembers the server's records of a layer that the user leaves, so that `moveToPhone` also copies them. */
    rememberRecords(layer: RangeLayer, records: StoredRecord[]) {
      if (usesServer()) noteUncopied(layer, records)
    },
    /** Whether the server may have records of this layer that the phone does not have. */
    mayLackRecords: (layer: RangeLayer) => !usesServer() && handover.loginflag && !layersFromServer.has(layer),
    /** Updates the local copy of the layer in the background. */
    updateLocalCopy(layer: RangeLayer, records: StoredRecord[]) {
      if (usesServer() && records.length) void host()?.updateLocalCopy(toPhoneRows(handover, layer, records))
    },

    /**
     * Chooses where a restored draft is saved. If it was drawn offline, it is saved on the phone, even if the app is
     * online now. If it was drawn online and the app is offline now, the server's records are copied to the phone
     * first. Not called if the draft's shapes are added to the server version.
     */
    async switchForDraft({ online: wasDrawnOnline, records }: RangeDraft, layer: RangeLayer) {
      if (usesServer() === wasDrawnOnline) return
      if (!wasDrawnOnline) currentStore = phoneStore
      else if (records) {
        const serverRecords = records.map(({ stored }) => stored)
        await moveToPhone(layer, serverRecords)
      }
    },
    /**
     * Whether a draft belongs to another point with the code of this point. One of the two is then a new point, whose
     * ranges are drawn for the phone, and those of the other point for the server.
     */
    isDraftOfOtherPoint: async ({ online }: RangeDraft) =>
      (await compareWithNewPoint()) === (online ? 'same' : 'other'),
    /**
     * If the app is online again, returns the server's records of the layer and continues on the server. `undefined`:
     * the map continues on the phone.
     */
    async returnToServer(layer: RangeLayer, unconfirmedSaves: string[]): Promise<StoredRecord[] | undefined> {
      if (usesServer() || host()?.isOffline() !== false) return undefined
      // If the host page is of an earlier version, nobody knows whether the point is new.
      const mayBeNewPoint = !host()!.compareWithNewPoint || (await compareWithNewPoint()) === 'same'
      // Stay on the phone, but with the store that tells the user to upload the ranges.
      if (mayBeNewPoint) {
        currentStore = phoneStore
        return undefined
      }
      const records = await serverStore.reload(layer)
      // Keep saving on the phone if the server's records could not be loaded, or if they contain an unconfirmed save of
      // this user. The upload then avoids a second record.
      if (!records || records.some(({ BOUNDARY }) => unconfirmedSaves.includes(BOUNDARY))) return undefined
      currentStore = serverStore
      return records
    },
  }
}
