/* Loads, shows and saves the ranges of a hazard point. Keeps unsaved shapes in a draft. */
import { computed, onUnmounted, ref, shallowRef } from 'vue'
import { rangeLayers, type RangeMapFunctions, type RangeLayer } from '@/core/ranges'
import { NO_RESPONSE_TEXT } from '@/core/unconfirmed'
import type { FrameBridge } from '@/platform/types'
import { cancelTool, stateOf, type VectorEditor } from '../editor/editor'
import { listFeatures, originOf } from '../editor/featureList'
import { isSketchTooShort } from '../editor/selecting'
import type { DrawFeature } from '../editor/shapes'
import { askToRestoreDraft, createDraftAutosave, type RangeDraft } from './draftAutosave'
import {
  updateShownRecords,
  isChangedByColleague,
  isReadable,
  shapesOfColleagues,
  recordsToWrite,
  parseBoundary,
  haveSameShapes,
  type ShownRecord,
  type StoredRecord,
} from './rangeRecords'
import type { RangeHandover } from './rangeStores'
import { createSwitchingStore } from './switchingStore'

export function useRanges(
  bridge: FrameBridge,
  handover: RangeHandover,
  editor: () => VectorEditor,
  showPoint: () => void,
) {
  const { messages } = bridge
  const store = createSwitchingStore(bridge, handover)

  const currentLayer = shallowRef(rangeLayers[0]!)
  const state = ref<'loading' | 'ready' | 'failed' | 'saving'>('loading')
  const isBusy = computed(() => state.value === 'loading' || state.value === 'saving')
  let records: ShownRecord[] = []
  let unconfirmedSaves: string[] = []
  let loadCount = 0

  const shapesOnMap = () => listFeatures(stateOf(editor()))
  const storedRecords = () => records.map(({ stored }) => stored)
  const loadedShapes = () => records.flatMap((record) => record.drawn)
  /** Whether the drawn shapes differ from the loaded shapes. After a failed load every drawn shape is unsaved. */
  const hasUnsavedShapes = () => handover.isEdit && !haveSameShapes(shapesOnMap(), loadedShapes())

  /** Whether the user still has to decide about an earlier draft. They can't switch to another layer until then. */
  let isDraftUndecided = false

  // ---- a layer
  function selectLayer(layer: RangeLayer) {
    currentLayer.value = layer
    editor().setFeatureFillColor(layer.colour)
    editor().setFeatureStrokeColor(layer.colour)
  }

  function showRecords(found: StoredRecord[]) {
    let damaged = 0
    records = found.flatMap((stored) => {
      const list = parseBoundary(stored.BOUNDARY)
      if (!list) {
        damaged++
        return []
      }
      const record: ShownRecord = { stored, kept: [], drawn: [] }
      record.kept = editor().addDrawDataFeatrues(list, false, record)
      damaged += record.kept.length
      return [record]
    })
    const shown = shapesOnMap()
    for (const record of records) record.drawn = shown.filter((shape) => originOf(shape) === record)
    if (damaged) messages.toast(`有 ${damaged} 处范围数据无法识别，已原样保留`)
  }

  async function loadLayer() {
    const ownLoad = ++loadCount
    const layer = currentLayer.value
    records = []
    unconfirmedSaves = []
    state.value = 'loading'
    showPoint()
    const found = await store.load(layer, () => ownLoad !== loadCount)
    // Ignore this result if the user has chosen another layer meanwhile.
    if (ownLoad !== loadCount) return
    if (!found) {
      state.value = 'failed'
      messages.toast('范围没有加载出来，请重新加载')
      return
    }
    showRecords(found)
    state.value = 'ready'
    store.updateLocalCopy(layer, storedRecords())
    if (!found.length && store.mayLackRecords(layer))
      messages.toast(`手机上没有“${layer.SPATIALNAME}”，服务器上可能已经画过`)
  }

  async function switchLayer(layer: RangeLayer) {
    if (state.value === 'saving' || isDraftUndecided) return
    if (!(await confirmLosingShapes(`“${currentLayer.value.SPATIALNAME}”还没有保存，切换后会丢失`))) return
    if (state.value === 'ready') store.rememberRecords(currentLayer.value, storedRecords())
    selectLayer(layer)
    editor().addDrawDataFeatrues([], true)
    await loadLayer()
  }

  // ---- saving
  /**
   * Result of a save. 'later': a conflict was found and the user has not decided yet. 'theirs': nothing was saved, and
   * the map now shows the server version. `reason`: why the save failed; '' if this is unknown, for example because the
   * server did not respond.
   */
  type SaveResult = 'saved' | 'later' | 'theirs' | { reason: string }

  /**
   * Returns whose shapes to keep. If both the user and a colleague have changed them, the user decides. `undefined`:
   * the user has not decided.
   */
  async function chooseVersion(storedNow: StoredRecord[]): Promise<'mine' | 'theirs' | 'both' | undefined> {
    if (!isChangedByColleague(records, storedNow, unconfirmedSaves)) return 'mine'
    if (!hasUnsavedShapes()) return 'theirs'
    const count = (shapes: unknown[]) => `${shapes.length} 个图形`
    const theirs = storedNow.flatMap(({ BOUNDARY }) => parseBoundary(BOUNDARY) ?? [])
    const answer = await messages.sheet(
      [`两个都保留`, `手机上的：${count(shapesOnMap())}`, `服务器上的：${count(theirs)}`],
      `“${currentLayer.value.SPATIALNAME}”手机上改了，服务器上也有人改了。保留哪一个？`,
    )
    return answer === undefined ? undefined : (['both', 'mine', 'theirs'] as const)[answer]
  }

  async function saveShapes(): Promise<SaveResult> {
    const layer = currentLayer.value
    let shapes = shapesOnMap()
    const storedNow = (await store.reload(layer, records))?.filter(isReadable)
    if (!storedNow) return { reason: '' }
    const version = await chooseVersion(storedNow)
    if (!version) return 'later'
    if (version === 'theirs') {
      editor().addDrawDataFeatrues([], true)
      showRecords(storedNow)
      return 'theirs'
    }
    const added = shapesOfColleagues(records, storedNow, unconfirmedSaves)
    records = updateShownRecords(records, storedNow)
    if (version === 'both') {
      records.forEach((record, at) => editor().addDrawDataFeatrues(added[at], false, record))
      shapes = shapesOnMap()
    }

    for (const { record, BOUNDARY } of recordsToWrite(shapes, originOf, records)) {
      const earlierAttempt = unconfirmedSaves.at(-1)
      unconfirmedSaves.push(BOUNDARY)
      // Store the draft before sending. If the app is closed now, the next visit still knows that this save is
      // unconfirmed.
      await storeDraftNow()
      const stored = await store.save(layer, BOUNDARY, record?.stored, earlierAttempt)
      if (typeof stored === 'string') {
        if (stored) unconfirmedSaves.pop()
        return { reason: stored }
      }
      const savedRecord = record ?? { stored, kept: [], drawn: [] }
      if (!record) records.push(savedRecord)
      savedRecord.stored = stored
      savedRecord.drawn = (parseBoundary(BOUNDARY) ?? []).slice(0, -savedRecord.kept.length || undefined)
    }
    unconfirmedSaves = []
    store.updateLocalCopy(layer, storedRecords())
    return 'saved'
  }

  async function saveAndReport() {
    const layer = currentLayer.value
    // If the phone had no records of the layer, add the drawn shapes to those on the server.
    const serverRecords = records.length ? undefined : await store.returnToServer(layer, unconfirmedSaves)
    if (serverRecords) showRecords(serverRecords)
    const isNew = !records.length
    let result: SaveResult = (await store.prepareStore(layer, storedRecords())) ? await saveShapes() : { reason: '' }
    const isWithoutResponse = typeof result === 'object' && !result.reason
    if (isWithoutResponse && (await store.offerToMoveToPhone(layer, storedRecords()))) result = await saveShapes()
    state.value = 'ready'
    await storeDraftNow()
    if (result === 'later') return messages.toast('还没有保存，画的范围还在')
    if (result === 'theirs') return messages.toast('现在显示的是服务器上的范围')
    const saved = result === 'saved'
    const isUnconfirmed = store.usesServer() && unconfirmedSaves.length > 0
    const reason = typeof result === 'object' ? result.reason || (isUnconfirmed ? NO_RESPONSE_TEXT : '') : ''
    messages.toast(store.resultMessage(saved, isNew) + reason, saved ? { icon: 'success' } : {})
  }

  /**
   * Whether a save may begin. If an unfinished shape has too few corners to be saved, asks the user whether to discard
   * it.
   */
  async function confirmLosingSketch() {
    if (!isSketchTooShort(stateOf(editor()))) return true
    const text = '有一个图形还没画完，点太少，不会保存。'
    return (await messages.dialog({ title: '提示', text, ok: '保存其他图形', cancel: '继续画图' })) === 'ok'
  }

  async function save() {
    if (state.value !== 'ready' || !(await confirmLosingSketch()) || state.value !== 'ready') return
    state.value = 'saving'
    editor().getFeatrues()
    // End the drawing tool, so that the next tap selects a shape instead of starting a new shape.
    cancelTool(stateOf(editor()))
    const saving = navigator.locks.request(draftKey, saveAndReport)
    // The save continues even if the user leaves the page.
    bridge.finish(saving)
    await saving
  }

  // ---- draft of the unsaved shapes
  const { userID, userId } = handover.userInfo ?? {}
  const draftKey = `draft:${userID || userId}:ranges:${handover.rowData.UNIFIEDCODE}:${handover.Code}`
  const newShapes = () => shapesOnMap().filter((shape) => !originOf(shape))
  function createDraft(shapes: DrawFeature[]): RangeDraft {
    const isKnown = state.value === 'ready' || state.value === 'saving'
    return {
      LAYERID: currentLayer.value.LAYERID,
      online: store.usesServer(),
      records: isKnown ? records : undefined,
      shapes: shapes.map((shape) => ({ of: records.indexOf(originOf(shape) as ShownRecord), shape })),
      sent: unconfirmedSaves,
    }
  }
  let isStorageFullReported = false
  function warnStorageFull() {
    if (!isStorageFullReported) messages.toast('手机存储空间不足，没保存的范围可能丢失，请尽快保存')
    isStorageFullReported = true
  }
  const draftAutosave = createDraftAutosave(
    draftKey,
    () => (hasUnsavedShapes() ? createDraft(shapesOnMap()) : undefined),
    () => (newShapes().length ? createDraft(newShapes()) : undefined),
    warnStorageFull,
  )
  const storeDraftSoon = () => handover.isEdit && draftAutosave.storeSoon()
  const storeDraftNow = async () => void (handover.isEdit && (await draftAutosave.storeNow()))
  document.addEventListener('visibilitychange', storeDraftNow)
  onUnmounted(() => document.removeEventListener('visibilitychange', storeDraftNow))

  /**
   * Whether the shapes of the draft have to be added to the loaded server version. This is the case if the user drew
   * them offline, when the phone had no records of the layer.
   */
  function belongsToServerVersion(storedDraft: RangeDraft): boolean {
    const hasArrived = records.some(({ stored }) => storedDraft.sent.includes(stored.BOUNDARY))
    const wasEmptyOnPhone = !storedDraft.online && storedDraft.records?.length === 0
    return store.usesServer() && wasEmptyOnPhone && state.value === 'ready' && !hasArrived
  }

  async function restoreDraft(storedDraft: RangeDraft) {
    const shapesOfThisVisit = newShapes()
    const shapesOf = (index: number) => storedDraft.shapes.filter((one) => one.of === index).map(({ shape }) => shape)
    if (belongsToServerVersion(storedDraft)) return void editor().addDrawDataFeatrues(shapesOf(-1))
    if (storedDraft.records) {
      editor().addDrawDataFeatrues([], true)
      records = storedDraft.records
      records.forEach((record, at) => editor().addDrawDataFeatrues(shapesOf(at), false, record))
    }
    editor().addDrawDataFeatrues([...shapesOf(-1), ...(storedDraft.records ? shapesOfThisVisit : [])])
    unconfirmedSaves = storedDraft.sent
    await store.switchForDraft(storedDraft, currentLayer.value)
    if (storedDraft.records) state.value = 'ready'
  }

  async function offerToRestore(storedDraft: RangeDraft) {
    // If the loaded shapes equal the draft, the draft was saved before the app closed: don't offer to restore it.
    const draftShapes = storedDraft.shapes.map(({ shape }) => shape)
    const isSaved = state.value === 'ready' && haveSameShapes(draftShapes, loadedShapes())
    const isRestoreWanted = isSaved ? false : await askToRestoreDraft(messages)
    if (isRestoreWanted === undefined) return
    isDraftUndecided = false
    if (isRestoreWanted) await restoreDraft(storedDraft)
    await draftAutosave.replaceEarlierDraft()
    // If the draft was not restored, show the first layer again instead of the draft's layer.
    if (!isRestoreWanted && storedDraft.LAYERID !== rangeLayers[0]!.LAYERID && !hasUnsavedShapes())
      await switchLayer(rangeLayers[0]!)
  }

  async function start() {
    const readDraft = () => (handover.isEdit ? draftAutosave.read() : undefined)
    // Select the layer of the draft before anything else: new shapes are added to the selected layer.
    const draftBeforeSave = await readDraft()
    const layer = rangeLayers.find(({ LAYERID }) => LAYERID === draftBeforeSave?.LAYERID)
    if (layer && layer !== currentLayer.value) selectLayer(layer)
    // A save of the previous visit may still be running. Wait until it has ended: it may delete the draft.
    await navigator.locks.request(draftKey, () => undefined)
    const storedDraft = draftBeforeSave && (await readDraft())
    isDraftUndecided = !!storedDraft
    if (!storedDraft && handover.isEdit) void draftAutosave.replaceEarlierDraft()
    await loadLayer()
    if (storedDraft) await offerToRestore(storedDraft)
  }

  // ---- leaving
  const confirmLosingShapes = async (text: string) =>
    !hasUnsavedShapes() || (await messages.dialog({ title: '提示', text, ok: '不保存', cancel: '继续画图' })) === 'ok'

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
      const discarding = draftAutosave.discard()
      bridge.finish(discarding)
      await discarding
    }
  }
  bridge.self.options.drawing = { confirmLeave } satisfies RangeMapFunctions

  return {
    currentLayer,
    state,
    isBusy,
    start,
    loadLayer,
    switchLayer,
    save,
    hasUnsavedShapes,
    storeDraftSoon,
    confirmLosingShapes,
    discardDraft: draftAutosave.discard,
  }
}
