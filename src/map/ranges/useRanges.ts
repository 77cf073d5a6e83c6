/*
 * Lets the user draw and save the ranges of a hazard point. `useShownLayer` loads and shows a layer, `useRangeDraft`
 * stores unsaved shapes, and the switching store decides whether to save on the server or on the phone.
 *
 * During a save, the user can continue to draw, but not switch to another layer. `saveAndReport` runs these steps:
 *
 * 1. `returnToServer` and `moveToPhoneIfOffline` choose the server or the phone.
 * 2. `settleConflict` reads the stored records again, and updates `records`, which the map shows. A stored record whose
 *    content is in `unconfirmedSaves` is the user's own, and no conflict.
 * 3. `writeRecords` saves one record after the other. Before each request, the content to send is added to
 *    `unconfirmedSaves`, and the draft is stored with it. The list is emptied when all records are saved.
 * 4. If the server does not respond and the user continues offline, steps 2 and 3 run again on the phone.
 */
import { computed } from 'vue'
import type { RangeLayer, RangeMapFunctions } from '@/core/ranges'
import { NO_RESPONSE_TEXT } from '@/core/unconfirmed'
import type { FrameBridge } from '@/platform/types'
import { cancelTool, stateOf, type VectorEditor } from '../editor/editor'
import { sourceRecordOf } from '../editor/featureList'
import { hasUnfinishedShapeTooFewCorners } from '../editor/selecting'
import type { DrawFeature } from '../editor/shapes'
import {
  haveSameShapes,
  isLayerChangedByColleague,
  isReadable,
  parseBoundary,
  planRecordWrites,
  findShapesAddedByColleagues,
  updateShownRecords,
  type ShownRecord,
  type StoredRecord,
} from './rangeRecords'
import { UNKNOWN_FAILURE, type RangeHandover, type SaveFailure } from './rangeStores'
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
   * 'undecided': a colleague has changed the layer, and the user has not decided whose shapes to keep. 'theirs': the user
   * has no changes or gave them up, and the map now shows the server version.
   */
  type NotSaved = 'undecided' | 'theirs' | SaveFailure
  type SaveResult = 'saved' | NotSaved

  const readStoredRecords = async (layer: RangeLayer) => (await store.reload(layer, records.value))?.filter(isReadable)
  const isChangedByColleague = (shownRecords: ShownRecord[], storedNow: StoredRecord[]) =>
    isLayerChangedByColleague(shownRecords, storedNow, unconfirmedSaves.value)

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
  /** Draws the shapes that colleagues have added, beside those of the user. Returns all shapes. */
  function addShapesOfColleagues(storedNow: StoredRecord[]): DrawFeature[] {
    const added = findShapesAddedByColleagues(records.value, storedNow, unconfirmedSaves.value)
    records.value = updateShownRecords(records.value, storedNow)
    records.value.forEach((record, at) => editor().addDrawDataFeatrues(added[at], false, record))
    return shapesOnMap()
  }
  /**
   * Reads the layer again before a save. If a colleague has changed it, the user decides whose shapes to keep. Returns the
   * shapes to save, or why nothing is saved.
   */
  async function settleConflict(layer: RangeLayer): Promise<DrawFeature[] | NotSaved> {
    // Save the shapes that the map shows now. What the user draws during the following requests stays unsaved.
    let shapesToSave = shapesOnMap()
    let storedNow = await readStoredRecords(layer)
    if (!storedNow) return UNKNOWN_FAILURE
    while (isChangedByColleague(records.value, storedNow)) {
      const versionToKeep = await chooseVersion(storedNow)
      if (!versionToKeep) return 'undecided'
      if (versionToKeep === 'theirs') {
        editor().addDrawDataFeatrues([], true)
        showRecords(storedNow)
        return 'theirs'
      }
      // A colleague can save again while the user is deciding.
      const storedAfterAnswer = await readStoredRecords(layer)
      // Without a response, the decision of the user stays valid.
      const isDecisionValid =
        !storedAfterAnswer || !isChangedByColleague(updateShownRecords([], storedNow), storedAfterAnswer)
      if (isDecisionValid) {
        if (versionToKeep === 'both') return addShapesOfColleagues(storedNow)
        break
      }
      // Ask again, about the new records and the shapes that the user has drawn by now.
      storedNow = storedAfterAnswer
      shapesToSave = shapesOnMap()
    }
    records.value = updateShownRecords(records.value, storedNow)
    return shapesToSave
  }

  async function writeRecords(layer: RangeLayer, shapes: DrawFeature[]): Promise<'saved' | SaveFailure> {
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

  async function saveShapes(): Promise<SaveResult> {
    const layer = currentLayer.value
    const shapes = await settleConflict(layer)
    return Array.isArray(shapes) ? writeRecords(layer, shapes) : shapes
  }

  function reportResult(result: SaveResult, isNew: boolean) {
    if (result === 'undecided') messages.toast('还没有保存，画的范围还在')
    else if (result === 'theirs') messages.toast('现在显示的是服务器上的范围')
    else if (result === 'saved') messages.toast(store.resultMessage(true, isNew), { icon: 'success' })
    else {
      const isUnconfirmed = store.usesServer() && unconfirmedSaves.value.length > 0
      const reason = result.reason || (isUnconfirmed ? NO_RESPONSE_TEXT : '')
      messages.toast(store.resultMessage(false, isNew) + reason)
    }
  }

  async function saveAndReport() {
    const layer = currentLayer.value
    // If the phone had no records of the layer and the app is online again, load those on the server. The drawn shapes
    // are then added to them.
    const serverRecords = records.value.length ? undefined : await store.returnToServer(layer, unconfirmedSaves.value)
    if (serverRecords) showRecords(serverRecords)
    const isNew = !records.value.length
    const canSave = await store.moveToPhoneIfOffline(layer, storedRecords())
    let result = canSave ? await saveShapes() : UNKNOWN_FAILURE
    const isWithoutResponse = typeof result === 'object' && !result.reason
    if (isWithoutResponse && (await store.offerToMoveToPhone(layer, storedRecords()))) result = await saveShapes()
    state.value = 'ready'
    await draft.storeDraftNow()
    reportResult(result, isNew)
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
    if (state.value !== 'ready' || !(await confirmLosingSketch())) return
    // Another save may have begun while the question was open.
    if (state.value !== 'ready') return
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
