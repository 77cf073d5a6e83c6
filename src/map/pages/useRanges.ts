/* Loads, draws and saves the range layers of a hazard point. Unsaved shapes survive a restart of the app. */
import { computed, onUnmounted, ref, shallowRef } from 'vue'
import { rangeLayers, type RangeDrawing, type RangeHost, type RangeLayer } from '@/core/ranges'
import { NO_RESPONSE_TEXT } from '@/core/unconfirmed'
import type { FrameBridge } from '@/platform/types'
import { cancelTool, stateOf, type VectorEditor } from '../editor/editor'
import { listFeatures, originOf } from '../editor/featureList'
import { isSketchTooShort } from '../editor/selecting'
import type { DrawFeature } from '../editor/shapes'
import { rangeDraft, type RangeDraft } from './rangeDraft'
import {
  refreshRecords,
  toPhoneRows,
  isChangedByColleague,
  isReadable,
  localStore,
  shapesOfColleagues,
  onlineStore,
  planSave,
  readBoundary,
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
  /** Records of the layers that this page read from the server. An empty list: the phone has them as well. */
  const serverRecords = new Map<RangeLayer, LoadedRange[]>()
  let sent: string[] = []
  let loadCount = 0

  const currentShapes = () => listFeatures(stateOf(editor()))
  /** After a failed load the stored shapes are unknown: everything that is drawn then counts as unsaved. */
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
  const draft = rangeDraft(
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
    // Ask again before deleting: the back key answers "cancel" too, and a deleted draft can't be recovered.
    const sure = { title: TITLE, text: '上次画的范围将被删除，无法找回。', ok: '删除', cancel: '恢复' }
    const secondAnswer = await messages.dialog(sure)
    return secondAnswer === 'dismissed' ? undefined : secondAnswer === 'cancel'
  }

  /** Whether the draft was drawn offline on a layer that the phone lacked, and the server's version is loaded now. */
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
    // Shapes that were drawn offline are saved on the phone. If only now the app is offline, copy the server's records
    // there first.
    if (online && !storedDraft.online) toPhone()
    else if (!online && storedDraft.online && storedDraft.records) await moveToPhone()
    if (storedDraft.records) state.value = 'ready'
  }

  /** While the user is asked about the draft, the layer can't be changed. */
  let isAsking = false
  async function start() {
    const readDraft = () => (handover.isEdit ? draft.last() : undefined)
    // Select the draft's layer at once: what the user draws from now on belongs to it.
    const draftBeforeSave = await readDraft()
    const layer = rangeLayers.find(({ LAYERID }) => LAYERID === draftBeforeSave?.LAYERID)
    if (layer && layer !== current.value) choose(layer)
    // Wait for a save that the previous visit began, so that its shapes are not offered or sent again.
    await navigator.locks.request(draftKey, () => undefined)
    const storedDraft = draftBeforeSave && (await readDraft())
    isAsking = !!storedDraft
    if (!storedDraft && handover.isEdit) void draft.answered()
    await load()
    if (!storedDraft) return
    // The draft was saved after all, and only the response was lost when the app closed.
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
    // The user discarded the draft: return from its layer to the first one.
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
      const list = readBoundary(stored.BOUNDARY)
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
      const isWaiting = await host()!.isPending(layer)
      if (ownLoad !== loadCount) return
      if (isWaiting) {
        toPhone()
        messages.toast('这是手机上还没有上传的范围')
      } else toServer()
    } else if (online && host()?.isOffline()) await moveToPhone()
    if (ownLoad !== loadCount) return
    let found = await store.load(layer)
    if (!found && online && ownLoad === loadCount && (await host()?.continueOffline()) && (await moveToPhone()))
      found = await store.load(layer)
    // The user has chosen another layer meanwhile: ignore this result.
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

  /** Updates the phone's copy of the layer. Nothing waits for this. */
  function renewCopy(): void {
    const ranges = records.map(({ stored }) => stored)
    if (online && ranges.length) void host()?.updateLocalCopy(toPhoneRows(handover, current.value, ranges))
  }

  const leaveUnsaved = async (text: string) =>
    !isUnsaved() || (await messages.dialog({ title: TITLE, text, ok: '不保存', cancel: '继续画图' })) === 'ok'

  /**
   * For a host page that is about to close. `false`: the user stays. Otherwise returns a function that discards the
   * shapes as they are now, but none that are drawn later.
   */
  async function confirmLeave() {
    // A running save continues without the page.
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
  /** Copies records of the server to the phone, so that the upload changes them instead of creating new ones. */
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
  /** Adds the shapes to those of the server, when the app is online again and the phone has no record of the layer. */
  async function joinServer() {
    const serverRanges = await onlineStore(handover, messages).reload(current.value)
    // An earlier save may have arrived: leave this to the upload, which looks for it.
    if (!serverRanges || serverRanges.some(({ BOUNDARY }) => sent.includes(BOUNDARY))) return
    toServer()
    show(serverRanges)
  }

  type Choice = 'mine' | 'theirs' | 'both'
  async function askWhichToKeep(serverRanges: StoredRange[]): Promise<Choice | undefined> {
    const count = (shapes: unknown[]) => `${shapes.length} 个图形`
    const theirs = serverRanges.flatMap(({ BOUNDARY }) => readBoundary(BOUNDARY) ?? [])
    const answer = await messages.sheet(
      [`两个都保留`, `手机上的：${count(currentShapes())}`, `服务器上的：${count(theirs)}`],
      `“${current.value.SPATIALNAME}”手机上改了，服务器上也有人改了。保留哪一个？`,
    )
    return answer === undefined ? undefined : (['both', 'mine', 'theirs'] as const)[answer]
  }

  /**
   * Result of a save. `reason`: why it failed, '' without a response. 'later': the user has not decided about a
   * conflict. 'theirs': they chose the server version.
   */
  type SaveResult = 'saved' | 'later' | 'theirs' | { reason: string }

  async function write(): Promise<SaveResult> {
    const layer = current.value
    let shapes = currentShapes()
    const storedNow = (await store.reload(layer))?.filter(isReadable)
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
      records = refreshRecords(records, storedNow)
      if (choice === 'both') {
        records.forEach((record, at) => editor().addDrawDataFeatrues(added[at], false, record))
        shapes = currentShapes()
      }
    } else records = refreshRecords(records, storedNow)

    for (const { record, BOUNDARY } of planSave(shapes, originOf, records)) {
      const tried = sent.at(-1)
      sent.push(BOUNDARY)
      // Store the draft before sending: whatever closes the app now, the next visit knows what was sent.
      await keepNow()
      const stored = await store.save(layer, BOUNDARY, record?.stored, tried)
      if (typeof stored === 'string') {
        if (stored) sent.pop()
        return { reason: stored }
      }
      const savedRecord = record ?? { stored, kept: [], drawn: [] }
      if (!record) records.push(savedRecord)
      savedRecord.stored = stored
      savedRecord.drawn = (readBoundary(BOUNDARY) ?? []).slice(0, -savedRecord.kept.length || undefined)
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
    // Only a missing response can mean that the app is offline now.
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

  /** A shape with one or two corners can't be saved. Returns whether the user wants to save without it. */
  async function canDropSketch() {
    if (!isSketchTooShort(stateOf(editor()))) return true
    const text = '有一个图形还没画完，点太少，不会保存。'
    return (await messages.dialog({ title: TITLE, text, ok: '保存其他图形', cancel: '继续画图' })) === 'ok'
  }

  async function save() {
    if (state.value !== 'ready' || !(await canDropSketch()) || state.value !== 'ready') return
    state.value = 'saving'
    editor().getFeatrues()
    // End the drawing tool: a tap on a saved shape then selects it and begins no new shape.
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
    /** Discards the draft. */
    drop: draft.drop,
  }
}
