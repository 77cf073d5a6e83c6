/* Lets the user draw and save the ranges of a hazard point. `useShownLayer` loads and shows a layer, `useRangeDraft`
   stores unsaved shapes, and the switching store decides whether to save on the server or on the phone. */
import { computed } from 'vue'
import type { RangeLayer, RangeMapFunctions } from '@/core/ranges'
import { NO_RESPONSE_TEXT } from '@/core/unconfirmed'
import type { FrameBridge } from '@/platform/types'
import { cancelTool, stateOf, type VectorEditor } from '../editor/editor'
import { sourceRecordOf } from '../editor/featureList'
import { hasUnfinishedShapeTooFewCorners } from '../editor/selecting'
import {
  haveSameShapes,
  isLayerChangedByColleague,
  isReadable,
  parseBoundary,
  planRecordWrites,
  findShapesAddedByColleagues,
  updateShownRecords,
  type StoredRecord,
} from './rangeRecords'
import type { RangeHandover, SaveFailure } from './rangeStores'
import { createSwitchingStore } from './switchingStore'
import { useRangeDraft } from './useRangeDraft'
import { useShownLayer } from './useShownLayer'

export function useRanges(
  bridge: FrameBridge,
  handover: RangeHandover,
  editor: () => VectorEditor,
  showPoint: () => void,
) {
  const { messages } = bridge
  const store = createSwitchingStore(bridge, handover)
  const shownLayer = useShownLayer(messages, handover.isEdit, store, editor, showPoint)
  const { currentLayer, state, records, unconfirmedSaves } = shownLayer
  const { shapesOnMap, storedRecords, hasUnsavedShapes, confirmLosingShapes, showRecords } = shownLayer
  const draft = useRangeDraft(messages, handover, store, editor, shownLayer)
  const isBusy = computed(() => state.value === 'loading' || state.value === 'saving')

  async function switchLayer(layer: RangeLayer) {
    if (!draft.isDraftUndecided()) await shownLayer.switchLayer(layer)
  }

  // ---- saving
  /**
   * Result of a save. 'later': a conflict was found and the user has not decided yet. 'theirs': nothing was saved, and
   * the map now shows the server version.
   */
  type SaveResult = 'saved' | 'later' | 'theirs' | SaveFailure

  /**
   * Returns whose shapes to keep after a colleague has changed them. If the user has changed them too, the user decides.
   * `undefined`: the user has not decided.
   */
  async function chooseVersion(storedNow: StoredRecord[]): Promise<'mine' | 'theirs' | 'both' | undefined> {
    if (!hasUnsavedShapes()) return 'theirs'
    const count = (shapes: unknown[]) => `${shapes.length} 个图形`
    const theirs = storedNow.flatMap(({ BOUNDARY }) => parseBoundary(BOUNDARY) ?? [])
    const answer = await messages.sheet(
      [`两个都保留`, `手机上的：${count(shapesOnMap())}`, `服务器上的：${count(theirs)}`],
      `“${currentLayer.value.SPATIALNAME}”手机上改了，服务器上也有人改了。保留哪一个？`,
    )
    return answer === undefined ? undefined : (['both', 'mine', 'theirs'] as const)[answer]
  }

  /** `reread`: the records of the layer, if they were just read. */
  async function saveShapes(reread?: StoredRecord[]): Promise<SaveResult> {
    const layer = currentLayer.value
    // Save the shapes that the map shows now. What the user draws during the following requests stays unsaved.
    let shapes = shapesOnMap()
    const readRecords = async () => (await store.reload(layer, records.value))?.filter(isReadable)
    const storedNow = reread ?? (await readRecords())
    if (!storedNow) return { reason: undefined }
    const isChanged = isLayerChangedByColleague(records.value, storedNow, unconfirmedSaves.value)
    const version = isChanged ? await chooseVersion(storedNow) : 'mine'
    if (!version) return 'later'
    if (version === 'theirs') {
      editor().addDrawDataFeatrues([], true)
      showRecords(storedNow)
      return 'theirs'
    }
    // A colleague may have saved again while the user was deciding: then ask again. Without a response, the decision
    // stays valid.
    const storedLater = (isChanged && (await readRecords())) || storedNow
    if (isLayerChangedByColleague(updateShownRecords([], storedNow), storedLater, unconfirmedSaves.value))
      return saveShapes(storedLater)
    const added = findShapesAddedByColleagues(records.value, storedNow, unconfirmedSaves.value)
    records.value = updateShownRecords(records.value, storedNow)
    if (version === 'both') {
      records.value.forEach((record, at) => editor().addDrawDataFeatrues(added[at], false, record))
      shapes = shapesOnMap()
    }

    for (const { record, shapes: writtenShapes, BOUNDARY } of planRecordWrites(shapes, sourceRecordOf, records.value)) {
      const earlierAttempt = unconfirmedSaves.value.at(-1)
      unconfirmedSaves.value.push(BOUNDARY)
      // Store the draft before sending. If the app is closed now, the next visit still knows that this save is
      // unconfirmed.
      await draft.storeDraftNow()
      const stored = await store.save(layer, BOUNDARY, record?.stored, earlierAttempt)
      if ('reason' in stored) {
        // A reason comes with a response: the record was refused, and is not on the server.
        if (stored.reason) unconfirmedSaves.value.pop()
        return stored
      }
      if (record) Object.assign(record, { stored, drawn: writtenShapes })
      else records.value.push({ stored, kept: [], drawn: writtenShapes })
    }
    unconfirmedSaves.value = []
    store.updateLocalCopy(layer, storedRecords())
    return 'saved'
  }

  async function saveAndReport() {
    const layer = currentLayer.value
    // If the phone had no records of the layer and the app is online again, load those on the server. The drawn shapes
    // are then added to them.
    const serverRecords = records.value.length ? undefined : await store.returnToServer(layer, unconfirmedSaves.value)
    if (serverRecords) showRecords(serverRecords)
    const isNew = !records.value.length
    let result: SaveResult = (await store.moveToPhoneIfOffline(layer, storedRecords()))
      ? await saveShapes()
      : { reason: undefined }
    const isWithoutResponse = typeof result === 'object' && !result.reason
    if (isWithoutResponse && (await store.offerToMoveToPhone(layer, storedRecords()))) result = await saveShapes()
    state.value = 'ready'
    await draft.storeDraftNow()
    if (result === 'later') return messages.toast('还没有保存，画的范围还在')
    if (result === 'theirs') return messages.toast('现在显示的是服务器上的范围')
    const saved = result === 'saved'
    const isUnconfirmed = store.usesServer() && unconfirmedSaves.value.length > 0
    const reason = typeof result === 'object' ? result.reason || (isUnconfirmed ? NO_RESPONSE_TEXT : '') : ''
    messages.toast(store.resultMessage(saved, isNew) + reason, saved ? { icon: 'success' } : {})
  }

  /**
   * Whether a save may begin. If an unfinished shape has too few corners to be saved, asks the user whether to discard
   * it.
   */
  async function confirmLosingSketch() {
    if (!hasUnfinishedShapeTooFewCorners(stateOf(editor()))) return true
    const text = '有一个图形还没画完，点太少，不会保存。'
    return (await messages.dialog({ title: '提示', text, ok: '保存其他图形', cancel: '继续画图' })) === 'ok'
  }

  async function save() {
    if (state.value !== 'ready' || !(await confirmLosingSketch()) || state.value !== 'ready') return
    state.value = 'saving'
    // Complete the unfinished shape. The returned list is not needed.
    editor().getFeatrues()
    // End the drawing tool, so that the next tap selects a shape instead of starting a new shape.
    cancelTool(stateOf(editor()))
    // If the user opens this map again during the save, the new map waits for this lock before it reads the draft.
    const saving = navigator.locks.request(draft.draftKey, saveAndReport)
    // The save continues even if the user leaves the page.
    bridge.finish(saving)
    await saving
  }

  // ---- leaving
  /**
   * The host page calls this before it closes. If shapes are unsaved, asks the user whether to lose them. Returns
   * `false` if the user wants to stay. Otherwise returns a function that discards the draft, unless a save was running
   * or the user has changed the shapes since this call.
   */
  async function confirmLeave() {
    // Don't ask during a save, because the save continues after the page was closed.
    const isSaving = state.value === 'saving'
    if (!isSaving && !(await confirmLosingShapes('还有没保存的范围，提交后会丢失'))) return false
    const shapesAtCall = shapesOnMap()
    return async () => {
      if (isSaving || state.value === 'saving' || !haveSameShapes(shapesAtCall, shapesOnMap())) return
      const discarding = draft.discardDraft()
      bridge.finish(discarding)
      await discarding
    }
  }
  bridge.self.options.drawing = { confirmLeave } satisfies RangeMapFunctions

  return {
    currentLayer,
    state,
    isBusy,
    start: draft.start,
    loadLayer: shownLayer.loadLayer,
    switchLayer,
    save,
    hasUnsavedShapes,
    storeDraftSoon: draft.storeDraftSoon,
    confirmLosingShapes,
    discardDraft: draft.discardDraft,
  }
}
