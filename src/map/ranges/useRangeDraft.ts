/* The draft of the range map: shapes that the user has drawn and not saved. Stores them while the user draws, and
   offers to restore them when the map is opened again. */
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
    const isKnown = state.value === 'ready' || state.value === 'saving'
    return {
      LAYERID: currentLayer.value.LAYERID,
      online: store.usesServer(),
      records: isKnown ? records.value : undefined,
      shapes: shapes.map((shape) => ({ of: records.value.indexOf(sourceRecordOf(shape) as ShownRecord), shape })),
      sent: unconfirmedSaves.value,
    }
  }
  let isStorageFullReported = false
  function warnStorageFull() {
    if (!isStorageFullReported) messages.toast('手机存储空间不足，没保存的范围可能丢失，请尽快保存')
    isStorageFullReported = true
  }
  // The second key is used while the first one has the draft of another point with the same code.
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
    const isOther = await Promise.all(drafts.map((draft) => !!draft && store.isDraftOfOtherPoint(draft)))
    const ownIndex = drafts.findIndex((draft, index) => draft && !isOther[index])
    const freeIndex = isOther.indexOf(false)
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
  /** Whether the user still has to decide about an earlier draft. They can't switch to another layer until then. */
  let isUndecided = false

  /** Returns the draft's shapes of one record; for -1 its new shapes. */
  const draftShapesOf = ({ shapes }: RangeDraft, index: number) =>
    shapes.filter(({ of }) => of === index).map(({ shape }) => shape)
  /**
   * Whether the shapes of the draft have to be added to the loaded server version. This is the case if the user drew
   * them offline, when the phone had no records of the layer.
   */
  function belongsToServerVersion(storedDraft: RangeDraft): boolean {
    const hasArrived = records.value.some(({ stored }) => storedDraft.sent.includes(stored.BOUNDARY))
    const wasEmptyOnPhone = !storedDraft.online && storedDraft.records?.length === 0
    return store.usesServer() && wasEmptyOnPhone && state.value === 'ready' && !hasArrived
  }
  /** Replaces the loaded records by those of the draft. Shapes that the user has drawn in this visit stay. */
  function replaceLoadedRecords(storedDraft: RangeDraft, draftRecords: ShownRecord[]) {
    const shapesOfThisVisit = newShapes()
    editor().addDrawDataFeatrues([], true)
    records.value = draftRecords
    draftRecords.forEach((record, at) => editor().addDrawDataFeatrues(draftShapesOf(storedDraft, at), false, record))
    editor().addDrawDataFeatrues([...draftShapesOf(storedDraft, -1), ...shapesOfThisVisit])
  }
  async function restoreDraft(storedDraft: RangeDraft) {
    if (belongsToServerVersion(storedDraft)) {
      editor().addDrawDataFeatrues(draftShapesOf(storedDraft, -1))
      return
    }
    if (storedDraft.records) replaceLoadedRecords(storedDraft, storedDraft.records)
    // The records could not be loaded when the draft was drawn, so the draft has only new shapes.
    else editor().addDrawDataFeatrues(draftShapesOf(storedDraft, -1))
    unconfirmedSaves.value = storedDraft.sent
    await store.switchForDraft(storedDraft, currentLayer.value)
    if (storedDraft.records) state.value = 'ready'
  }

  async function offerToRestore(storedDraft: RangeDraft) {
    // If the loaded shapes equal the draft, the draft was saved before the app closed: don't offer to restore it.
    const draftShapes = storedDraft.shapes.map(({ shape }) => shape)
    const isSaved = state.value === 'ready' && haveSameShapes(draftShapes, shownLayer.loadedShapes())
    const isRestoreWanted = isSaved ? false : await askToRestoreDraft(messages)
    if (isRestoreWanted === undefined) return
    isUndecided = false
    if (isRestoreWanted) await restoreDraft(storedDraft)
    await autosave.replaceEarlierDraft()
    // If the draft was not restored, show the first layer again instead of the draft's layer.
    if (!isRestoreWanted && storedDraft.LAYERID !== rangeLayers[0]!.LAYERID && !hasUnsavedShapes())
      await shownLayer.switchLayer(rangeLayers[0]!)
  }

  /** Loads the first layer when the map opens. If there is a draft, loads its layer and offers to restore the draft. */
  async function start() {
    if (isEdit) await chooseAutosave()
    const readDraft = () => (isEdit ? autosave.read() : undefined)
    // Select the layer of the draft before anything else: new shapes are added to the selected layer.
    const draftBeforeSave = await readDraft()
    const layer = rangeLayers.find(({ LAYERID }) => LAYERID === draftBeforeSave?.LAYERID)
    if (layer && layer !== currentLayer.value) shownLayer.selectLayer(layer)
    // A save of the previous visit may still be running. Wait until it has ended: it may delete the draft.
    await navigator.locks.request(draftKey, () => undefined)
    const storedDraft = draftBeforeSave && (await readDraft())
    isUndecided = !!storedDraft
    if (!storedDraft && isEdit) void autosave.replaceEarlierDraft()
    await shownLayer.loadLayer()
    if (storedDraft) await offerToRestore(storedDraft)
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
