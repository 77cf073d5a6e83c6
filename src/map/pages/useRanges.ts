/* Loads, shows and saves the ranges of a hazard point. Keeps unsaved shapes in a draft. */
import { computed, onUnmounted, ref, shallowRef } from 'vue'
import { rangeLayers, type RangeDrawing, type RangeHost, type RangeLayer } from '@/core/ranges'
import { NO_RESPONSE_TEXT } from '@/core/unconfirmed'
import type { FrameBridge } from '@/platform/types'
import { cancelTool, stateOf, type VectorEditor } from '../editor/editor'
import { listFeatures, originOf } from '../editor/featureList'
import { isSketchTooShort } from '../editor/selecting'
import type { DrawFeature } from '../editor/shapes'
import { createDraftAutosave, type RangeDraft } from './rangeDraft'
import {
  updateLoadedRecords,
  toPhoneRows,
  isChangedByColleague,
  isReadable,
  localStore,
  shapesOfColleagues,
  onlineStore,
  recordsToWrite,
  parseBoundary,
  haveSameShapes,
  type LoadedRange,
  type RangeHandover,
  type StoredRange,
} from './ranges'

const TITLE = '提示'

export function useRanges(
  bridge: FrameBridge,
  handover: RangeHandover,
  editor: () => VectorEditor,
  showPoint: () => void,
) {
  const { messages } = bridge
  const host = () => bridge.self.options.host as RangeHost | undefined
  let online = handover.loginflag
  let store = online ? onlineStore(handover, messages) : localStore(handover, bridge.db)

  const current = shallowRef(rangeLayers[0]!)
  const state = ref<'loading' | 'ready' | 'failed' | 'saving'>('loading')
  const isBusy = computed(() => state.value === 'loading' || state.value === 'saving')
  let records: LoadedRange[] = []
  /**
   * For each layer that was read from the server, the records that are not copied to the phone yet. An empty list: all
   * records are copied.
   */
  const serverRecords = new Map<RangeLayer, LoadedRange[]>()
  let sent: string[] = []
  let loadCount = 0

  const currentShapes = () => listFeatures(stateOf(editor()))
  /** Whether the drawn shapes differ from the loaded shapes. After a failed load every drawn shape is unsaved. */
  const isUnsaved = () =>
    handover.isEdit &&
    !haveSameShapes(
      currentShapes(),
      records.flatMap((record) => record.drawn),
    )

  // ---- draft of the unsaved shapes
  const { userID, userId } = handover.userInfo ?? {}
  const draftKey = `draft:${userID || userId}:ranges:${handover.rowData.UNIFIEDCODE}:${handover.Code}`
  const addedShapes = () => currentShapes().filter((shape) => !originOf(shape))
  function draftOf(shapes: DrawFeature[]): RangeDraft {
    const isKnown = state.value === 'ready' || state.value === 'saving'
    return {
      LAYERID: current.value.LAYERID,
      online,
      records: isKnown ? records : undefined,
      shapes: shapes.map((shape) => ({ of: records.indexOf(originOf(shape) as LoadedRange), shape })),
      sent,
    }
  }
  let isFullReported = false
  function reportFull() {
    if (!isFullReported) messages.toast('手机存储空间不足，没保存的范围可能丢失，请尽快保存')
    isFullReported = true
  }
  const draft = createDraftAutosave(
    draftKey,
    () => (isUnsaved() ? draftOf(currentShapes()) : undefined),
    () => (addedShapes().length ? draftOf(addedShapes()) : undefined),
    reportFull,
  )
  const keep = () => handover.isEdit && draft.keep()
  const keepNow = async () => void (handover.isEdit && (await draft.keepNow()))
  document.addEventListener('visibilitychange', keepNow)
  onUnmounted(() => document.removeEventListener('visibilitychange', keepNow))

  async function askToRestore(): Promise<boolean | undefined> {
    const text = '上次画的范围没有保存，是否恢复？'
    const answer = await messages.dialog({ title: TITLE, text, ok: '恢复', cancel: '不恢复' })
    if (answer !== 'cancel') return answer === 'ok' || undefined
    // Ask again before deleting: the back key also chooses "cancel", and a deleted draft can't be recovered.
    const confirmation = { title: TITLE, text: '上次画的范围将被删除，无法找回。', ok: '删除', cancel: '恢复' }
    const secondAnswer = await messages.dialog(confirmation)
    return secondAnswer === 'dismissed' ? undefined : secondAnswer === 'cancel'
  }

  /**
   * Whether the shapes of the draft have to be added to the loaded server version. This is the case if the user drew
   * them offline, when the phone had no records of the layer.
   */
  function joinsServerLayer(storedDraft: RangeDraft): boolean {
    const hasArrived = records.some(({ stored }) => storedDraft.sent.includes(stored.BOUNDARY))
    return online && !storedDraft.online && storedDraft.records?.length === 0 && state.value === 'ready' && !hasArrived
  }

  async function restore(storedDraft: RangeDraft) {
    const shapesOfThisVisit = addedShapes()
    const shapesOf = (index: number) => storedDraft.shapes.filter((one) => one.of === index).map(({ shape }) => shape)
    if (joinsServerLayer(storedDraft)) return void editor().addDrawDataFeatrues(shapesOf(-1))
    if (storedDraft.records) {
      editor().addDrawDataFeatrues([], true)
      records = storedDraft.records
      records.forEach((record, at) => editor().addDrawDataFeatrues(shapesOf(at), false, record))
    }
    editor().addDrawDataFeatrues([...shapesOf(-1), ...(storedDraft.records ? shapesOfThisVisit : [])])
    sent = storedDraft.sent
    // If the shapes were drawn offline, save them on the phone, even if the app is online now. If they were drawn
    // online and the app is offline now, copy the server's records to the phone first.
    if (online && !storedDraft.online) toPhone()
    else if (!online && storedDraft.online && storedDraft.records) await moveToPhone()
    if (storedDraft.records) state.value = 'ready'
  }

  /** Whether the user still has to decide about an earlier draft. They can't switch to another layer until then. */
  let isAsking = false
  async function start() {
    const readDraft = () => (handover.isEdit ? draft.last() : undefined)
    // Select the layer of the draft before anything else: new shapes are added to the selected layer.
    const draftBeforeSave = await readDraft()
    const layer = rangeLayers.find(({ LAYERID }) => LAYERID === draftBeforeSave?.LAYERID)
    if (layer && layer !== current.value) choose(layer)
    // A save of the previous visit may still be running. Wait until it has ended: it may delete the draft.
    await navigator.locks.request(draftKey, () => undefined)
    const storedDraft = draftBeforeSave && (await readDraft())
    isAsking = !!storedDraft
    if (!storedDraft && handover.isEdit) void draft.answered()
    await load()
    if (!storedDraft) return
    // If the loaded shapes equal the draft, the draft was saved before the app closed: don't offer to restore it.
    const isSaved =
      state.value === 'ready' &&
      haveSameShapes(
        storedDraft.shapes.map(({ shape }) => shape),
        records.flatMap((record) => record.drawn),
      )
    const isRestoreWanted = isSaved ? false : await askToRestore()
    if (isRestoreWanted === undefined) return
    isAsking = false
    if (isRestoreWanted) await restore(storedDraft)
    await draft.answered()
    // If the draft was not restored, show the first layer again instead of the draft's layer.
    if (!isRestoreWanted && layer !== rangeLayers[0] && !isUnsaved()) await change(rangeLayers[0]!)
  }

  // ---- a layer
  function choose(layer: RangeLayer) {
    current.value = layer
    editor().setFeatureFillColor(layer.colour)
    editor().setFeatureStrokeColor(layer.colour)
  }

  function show(found: StoredRange[]) {
    let damaged = 0
    records = found.flatMap((stored) => {
      const list = parseBoundary(stored.BOUNDARY)
      if (!list) {
        damaged++
        return []
      }
      const record: LoadedRange = { stored, kept: [], drawn: [] }
      record.kept = editor().addDrawDataFeatrues(list, false, record)
      damaged += record.kept.length
      return [record]
    })
    const shown = currentShapes()
    for (const record of records) record.drawn = shown.filter((shape) => originOf(shape) === record)
    if (damaged) messages.toast(`有 ${damaged} 处范围数据无法识别，已原样保留`)
  }

  async function load() {
    const ownLoad = ++loadCount
    const layer = current.value
    records = []
    sent = []
    state.value = 'loading'
    showPoint()
    if (handover.loginflag && host()?.isOffline() === false) {
      const isPending = await host()!.isPending(layer)
      if (ownLoad !== loadCount) return
      if (isPending) {
        toPhone()
        messages.toast('这是手机上还没有上传的范围')
      } else toServer()
    } else if (online && host()?.isOffline()) await moveToPhone()
    if (ownLoad !== loadCount) return
    let found = await store.load(layer)
    if (!found && online && ownLoad === loadCount && (await host()?.continueOffline()) && (await moveToPhone()))
      found = await store.load(layer)
    // Ignore this result if the user has chosen another layer meanwhile.
    if (ownLoad !== loadCount) return
    if (!found) {
      state.value = 'failed'
      messages.toast('范围没有加载出来，请重新加载')
      return
    }
    show(found)
    state.value = 'ready'
    renewCopy()
    if (!online && handover.loginflag && !found.length && !serverRecords.has(layer))
      messages.toast(`手机上没有“${layer.SPATIALNAME}”，服务器上可能已经画过`)
  }

  /** Updates the phone's copy of the layer in the background. */
  function renewCopy(): void {
    const ranges = records.map(({ stored }) => stored)
    if (online && ranges.length) void host()?.updateLocalCopy(toPhoneRows(handover, current.value, ranges))
  }

  const leaveUnsaved = async (text: string) =>
    !isUnsaved() || (await messages.dialog({ title: TITLE, text, ok: '不保存', cancel: '继续画图' })) === 'ok'

  /**
   * The host page calls this before it closes. If shapes are unsaved, asks the user whether to lose them. Returns
   * `false` if the user wants to stay. Otherwise returns a function that discards the draft, unless a save was running
   * or the user has changed the shapes since this call.
   */
  async function confirmLeave() {
    // Don't ask during a save, because the save continues after the page was closed.
    const isSaving = state.value === 'saving'
    if (!isSaving && !(await leaveUnsaved('还有没保存的范围，提交后会丢失'))) return false
    const shapesAtCall = currentShapes()
    return async () => {
      if (isSaving || state.value === 'saving' || !haveSameShapes(shapesAtCall, currentShapes())) return
      const dropped = draft.drop()
      bridge.finish(dropped)
      await dropped
    }
  }
  bridge.self.options.drawing = { confirmLeave } satisfies RangeDrawing

  async function change(layer: RangeLayer) {
    if (state.value === 'saving' || isAsking) return
    if (!(await leaveUnsaved(`“${current.value.SPATIALNAME}”还没有保存，切换后会丢失`))) return
    if (online && state.value === 'ready') serverRecords.set(current.value, records)
    choose(layer)
    editor().addDrawDataFeatrues([], true)
    await load()
  }

  // ---- saving
  function toServer() {
    online = true
    store = onlineStore(handover, messages)
  }
  function toPhone() {
    online = false
    store = localStore(handover, bridge.db, true)
  }
  /**
   * Copies the server's records to the phone and continues offline. With these copies the later upload changes the
   * server's records instead of creating new records.
   */
  async function moveToPhone(): Promise<boolean> {
    const currentLayer = current.value
    if (state.value !== 'loading') serverRecords.set(currentLayer, records)
    for (const layer of new Set([currentLayer, ...serverRecords.keys()])) {
      const ranges = (serverRecords.get(layer) ?? []).map(({ stored }) => stored)
      const isCopied = await host()?.saveOnPhone(toPhoneRows(handover, layer, ranges))
      if (!isCopied && layer === currentLayer) return false
      if (!isCopied) serverRecords.delete(layer)
      else if (serverRecords.has(layer)) serverRecords.set(layer, [])
    }
    toPhone()
    return true
  }
  /**
   * Called when the app is online again and the phone has no records of the layer: loads the server's shapes and adds
   * them to the drawn shapes.
   */
  async function joinServer() {
    const serverRanges = await onlineStore(handover, messages).reload(current.value)
    // Keep saving on the phone if the server's records could not be loaded, or if they contain an unconfirmed save of
    // this user. The upload then avoids a second record.
    if (!serverRanges || serverRanges.some(({ BOUNDARY }) => sent.includes(BOUNDARY))) return
    toServer()
    show(serverRanges)
  }

  type Choice = 'mine' | 'theirs' | 'both'
  async function askWhichToKeep(serverRanges: StoredRange[]): Promise<Choice | undefined> {
    const count = (shapes: unknown[]) => `${shapes.length} 个图形`
    const theirs = serverRanges.flatMap(({ BOUNDARY }) => parseBoundary(BOUNDARY) ?? [])
    const answer = await messages.sheet(
      [`两个都保留`, `手机上的：${count(currentShapes())}`, `服务器上的：${count(theirs)}`],
      `“${current.value.SPATIALNAME}”手机上改了，服务器上也有人改了。保留哪一个？`,
    )
    return answer === undefined ? undefined : (['both', 'mine', 'theirs'] as const)[answer]
  }

  /**
   * Result of a save. 'later': a conflict was found and the user has not decided yet. 'theirs': nothing was saved, and
   * the map now shows the server version. `reason`: why the save failed; '' if this is unknown, for example because the
   * server did not respond.
   */
  type SaveResult = 'saved' | 'later' | 'theirs' | { reason: string }

  async function write(): Promise<SaveResult> {
    const layer = current.value
    let shapes = currentShapes()
    const storedNow = (await store.reload(layer, records))?.filter(isReadable)
    if (!storedNow) return { reason: '' }
    if (isChangedByColleague(records, storedNow, sent)) {
      const choice = isUnsaved() ? await askWhichToKeep(storedNow) : 'theirs'
      if (!choice) return 'later'
      if (choice === 'theirs') {
        editor().addDrawDataFeatrues([], true)
        show(storedNow)
        return 'theirs'
      }
      const added = shapesOfColleagues(records, storedNow, sent)
      records = updateLoadedRecords(records, storedNow)
      if (choice === 'both') {
        records.forEach((record, at) => editor().addDrawDataFeatrues(added[at], false, record))
        shapes = currentShapes()
      }
    } else records = updateLoadedRecords(records, storedNow)

    for (const { record, BOUNDARY } of recordsToWrite(shapes, originOf, records)) {
      const tried = sent.at(-1)
      sent.push(BOUNDARY)
      // Store the draft before sending. If the app is closed now, the next visit still knows that this save is
      // unconfirmed.
      await keepNow()
      const stored = await store.save(layer, BOUNDARY, record?.stored, tried)
      if (typeof stored === 'string') {
        if (stored) sent.pop()
        return { reason: stored }
      }
      const savedRecord = record ?? { stored, kept: [], drawn: [] }
      if (!record) records.push(savedRecord)
      savedRecord.stored = stored
      savedRecord.drawn = (parseBoundary(BOUNDARY) ?? []).slice(0, -savedRecord.kept.length || undefined)
    }
    sent = []
    renewCopy()
    return 'saved'
  }

  async function saveAll() {
    if (!online && !records.length && host()?.isOffline() === false) await joinServer()
    const isNew = !records.length
    const isOfflineNow = online && host()?.isOffline()
    let result: SaveResult = isOfflineNow && !(await moveToPhone()) ? { reason: '' } : await write()
    // If the server did not respond, the app may be offline: let the user continue offline and save on the phone.
    if (
      typeof result === 'object' &&
      !result.reason &&
      online &&
      (await host()?.continueOffline()) &&
      (await moveToPhone())
    )
      result = await write()
    state.value = 'ready'
    await keepNow()
    if (result === 'later') return messages.toast('还没有保存，画的范围还在')
    if (result === 'theirs') return messages.toast('现在显示的是服务器上的范围')
    const saved = result === 'saved'
    const isUnconfirmed = online && sent.length > 0
    const reason = typeof result === 'object' ? result.reason || (isUnconfirmed ? NO_RESPONSE_TEXT : '') : ''
    messages.toast(store.resultMessage(saved, isNew) + reason, saved ? { icon: 'success' } : {})
  }

  /**
   * Whether a save may begin. If an unfinished shape has too few corners to be saved, asks the user whether to discard
   * it.
   */
  async function canDropSketch() {
    if (!isSketchTooShort(stateOf(editor()))) return true
    const text = '有一个图形还没画完，点太少，不会保存。'
    return (await messages.dialog({ title: TITLE, text, ok: '保存其他图形', cancel: '继续画图' })) === 'ok'
  }

  async function save() {
    if (state.value !== 'ready' || !(await canDropSketch()) || state.value !== 'ready') return
    state.value = 'saving'
    editor().getFeatrues()
    // End the drawing tool, so that the next tap selects a shape instead of starting a new shape.
    cancelTool(stateOf(editor()))
    const saving = navigator.locks.request(draftKey, saveAll)
    // The save continues even if the user leaves the page.
    bridge.finish(saving)
    await saving
  }

  return {
    current,
    state,
    isBusy,
    start,
    load,
    change,
    save,
    isUnsaved,
    keep,
    leaveUnsaved,
    drop: draft.drop,
  }
}
