/*
 * The draft of the range map: shapes that the user has drawn and not saved. Stores them while the user draws, and
 * offers to restore them when the map is opened again. When the map opens, `start` runs these steps:
 *
 * 1. Find the draft of the previous visit, the earlier draft, and select its layer. What the user draws from now on
 *    belongs to the selected layer.
 * 2. Wait until a save of the previous visit has ended, and read the draft again: the save may have deleted it.
 * 3. Load the layer.
 * 4. If there is an earlier draft, ask the user whether to restore it. Until they have decided, they can't switch to
 *    another layer, and `draftAutosave.ts` stores their new shapes beside the earlier draft.
 */
import { onUnmounted } from 'vue'
import { rangeDraftKey, rangeLayers } from '@/core/ranges'
import type { Messages } from '@/platform/types'
import type { VectorEditor } from '../editor/editor'
import { sourceRecordOf } from '../editor/featureList'
import type { DrawFeature } from '../editor/shapes'
import { askToRestoreDraft, createDraftAutosave, type RangeDraft } from './draftAutosave'
import { haveSameShapes, type ShownRecord } from './rangeRecords'
import type { RangeHandover } from './rangeStores'
import type { SwitchingStore } from './switchingStore'
import type { ShownLayer } from './useShownLayer'

export function useRangeDraft(
  messages: Messages,
  { userInfo, rowData, Code, isEdit }: RangeHandover,
  store: SwitchingStore,
  editor: () => VectorEditor,
  shownLayer: ShownLayer,
) {
  const { currentLayer, state, records, unconfirmedSaves, shapesOnMap, hasUnsavedShapes } = shownLayer
  const { userID, userId } = userInfo ?? {}
  const draftKey = rangeDraftKey(userID || userId, rowData.UNIFIEDCODE, Code)

  // ---- storing
  /** Returns the shapes that belong to no record yet. */
  const newShapes = () => shapesOnMap().filter((shape) => !sourceRecordOf(shape))
  function createDraft(shapes: DrawFeature[]): RangeDraft {
    const areRecordsKnown = state.value === 'ready' || state.value === 'saving'
    return {
      LAYERID: currentLayer.value.LAYERID,
      online: store.usesServer(),
      records: areRecordsKnown ? records.value : undefined,
      shapes: shapes.map((shape) => ({ of: records.value.indexOf(sourceRecordOf(shape) as ShownRecord), shape })),
      sent: unconfirmedSaves.value,
    }
  }
  let isStorageFullReported = false
  function warnStorageFull() {
    if (!isStorageFullReported) messages.toast('手机存储空间不足，没保存的范围可能丢失，请尽快保存')
    isStorageFullReported = true
  }
  // Two points can have the same code, and then also the same `draftKey`. If this key has the draft of the other point,
  // the draft of this point gets the second key.
  const autosaves = [draftKey, `${draftKey}:second`].map((key) =>
    createDraftAutosave(
      key,
      () => (hasUnsavedShapes() ? createDraft(shapesOnMap()) : undefined),
      () => (newShapes().length ? createDraft(newShapes()) : undefined),
      warnStorageFull,
    ),
  )
  let autosave = autosaves[0]!
  /** Chooses the key with the draft of this point. Without such a draft, chooses a key that no other point uses. */
  async function chooseAutosave() {
    const drafts = await Promise.all(autosaves.map((one) => one.read()))
    const isOfOtherPoint = await Promise.all(drafts.map((draft) => !!draft && store.isDraftOfOtherPoint(draft)))
    const ownIndex = drafts.findIndex((draft, index) => draft && !isOfOtherPoint[index])
    const freeIndex = isOfOtherPoint.indexOf(false)
    autosave = autosaves[ownIndex < 0 ? freeIndex : ownIndex] ?? autosave
  }
  function storeDraftSoon() {
    if (isEdit) autosave.storeSoon()
  }
  async function storeDraftNow() {
    if (isEdit) await autosave.storeNow()
  }
  document.addEventListener('visibilitychange', storeDraftNow)
  onUnmounted(() => document.removeEventListener('visibilitychange', storeDraftNow))

  // ---- restoring
  /** Whether the user still has to decide about the earlier draft. */
  let isUndecided = false

  /** Returns the draft's shapes of one record; for -1 its new shapes. */
  const draftShapesOf = ({ shapes }: RangeDraft, index: number) =>
    shapes.filter(({ of }) => of === index).map(({ shape }) => shape)
  /**
   * Whether the user drew the shapes offline, when the phone had no records of the layer, and the map now shows the
   * server version. If an unconfirmed save of the draft has arrived, the server version already has its shapes.
   */
  function belongsToServerVersion(earlierDraft: RangeDraft): boolean {
    const hasSaveArrived = records.value.some(({ stored }) => earlierDraft.sent.includes(stored.BOUNDARY))
    const wasEmptyOnPhone = !earlierDraft.online && earlierDraft.records?.length === 0
    return store.usesServer() && wasEmptyOnPhone && state.value === 'ready' && !hasSaveArrived
  }
  /** Replaces the loaded records by those of the draft. Shapes that the user has drawn in this visit stay. */
  function replaceLoadedRecords(earlierDraft: RangeDraft, draftRecords: ShownRecord[]) {
    const shapesOfThisVisit = newShapes()
    editor().addDrawDataFeatrues([], true)
    records.value = draftRecords
    draftRecords.forEach((record, at) => editor().addDrawDataFeatrues(draftShapesOf(earlierDraft, at), false, record))
    editor().addDrawDataFeatrues([...draftShapesOf(earlierDraft, -1), ...shapesOfThisVisit])
  }
  /**
   * Shows the shapes of the draft. This depends on the records that the map had when the user drew them:
   *
   * - None on the phone, and the map now shows the server version (`belongsToServerVersion`): adds the shapes to it.
   * - Unknown, because loading had failed: adds the shapes to the loaded records.
   * - In all other cases, the records of the draft replace the loaded records.
   *
   * Except in the first case, `switchForDraft` chooses where the shapes are saved.
   */
  async function restoreDraft(earlierDraft: RangeDraft) {
    if (belongsToServerVersion(earlierDraft)) {
      editor().addDrawDataFeatrues(draftShapesOf(earlierDraft, -1))
      return
    }
    if (earlierDraft.records) replaceLoadedRecords(earlierDraft, earlierDraft.records)
    else editor().addDrawDataFeatrues(draftShapesOf(earlierDraft, -1))
    unconfirmedSaves.value = earlierDraft.sent
    await store.switchForDraft(earlierDraft, currentLayer.value)
    if (earlierDraft.records) state.value = 'ready'
  }

  async function offerToRestore(earlierDraft: RangeDraft) {
    // If the loaded shapes equal the draft, the draft was saved before the app closed: don't offer to restore it.
    const draftShapes = earlierDraft.shapes.map(({ shape }) => shape)
    const isSaved = state.value === 'ready' && haveSameShapes(draftShapes, shownLayer.loadedShapes())
    const isRestoreWanted = isSaved ? false : await askToRestoreDraft(messages)
    if (isRestoreWanted === undefined) return
    isUndecided = false
    if (isRestoreWanted) await restoreDraft(earlierDraft)
    await autosave.replaceEarlierDraft()
    // If the draft was not restored, show the first layer again instead of the draft's layer.
    if (!isRestoreWanted && earlierDraft.LAYERID !== rangeLayers[0]!.LAYERID && !hasUnsavedShapes())
      await shownLayer.switchLayer(rangeLayers[0]!)
  }

  /** Loads the first layer, or that of the earlier draft, and offers to restore this draft. */
  async function start() {
    if (isEdit) await chooseAutosave()
    const readDraft = () => (isEdit ? autosave.read() : undefined)
    const draftBeforeWaiting = await readDraft()
    const layer = rangeLayers.find(({ LAYERID }) => LAYERID === draftBeforeWaiting?.LAYERID)
    if (layer && layer !== currentLayer.value) shownLayer.selectLayer(layer)
    // A save holds this lock until it has ended.
    await navigator.locks.request(draftKey, () => undefined)
    const earlierDraft = draftBeforeWaiting && (await readDraft())
    isUndecided = !!earlierDraft
    if (!earlierDraft && isEdit) void autosave.replaceEarlierDraft()
    await shownLayer.loadLayer()
    if (earlierDraft) await offerToRestore(earlierDraft)
  }

  return {
    draftKey,
    storeDraftSoon,
    storeDraftNow,
    discardDraft: () => autosave.discard(),
    isDraftUndecided: () => isUndecided,
    start,
  }
}
