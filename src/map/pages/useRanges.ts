/* The drawing of one layer of ranges, from its loading to its save; what is not saved yet outlives the app. */
import { computed, onUnmounted, ref, shallowRef } from 'vue'
import { rangeLayers, type RangeDrawing, type RangeHost, type RangeLayer } from '@/core/ranges'
import { NOBODY_KNOWS } from '@/core/unheard'
import type { FrameBridge } from '@/platform/types'
import { rest, stateOf, type VectorEditor } from '../editor/editor'
import { listFeatures, originOf } from '../editor/featureList'
import { isSketchTooShort } from '../editor/selecting'
import type { DrawFeature } from '../editor/shapes'
import { rangeDraft, type Draft } from './rangeDraft'
import {
  adopt,
  asRows,
  isChangedThere,
  isReadable,
  localStore,
  newShapes,
  onlineStore,
  planSave,
  readBoundary,
  sameShapes,
  type LoadedRange,
  type RangeHandover,
  type StoredRange,
} from './ranges'

const TITLE = '提示'

export function useRanges(bridge: FrameBridge, h: RangeHandover, editor: () => VectorEditor, showPoint: () => void) {
  const { messages } = bridge
  const host = () => bridge.self.options.host as RangeHost | undefined
  let online = h.loginflag
  let store = online ? onlineStore(h, messages) : localStore(h, bridge.db)

  const current = shallowRef(rangeLayers[0]!)
  const state = ref<'loading' | 'ready' | 'failed' | 'saving'>('loading')
  const isBusy = computed(() => state.value === 'loading' || state.value === 'saving')
  let records: LoadedRange[] = []
  /** Layers read from the server in this visit, as they are stored; nothing in them: that lies on the phone as well. */
  const read = new Map<RangeLayer, LoadedRange[]>()
  let sent: string[] = []
  let turn = 0

  const drawnNow = () => listFeatures(stateOf(editor()))
  /** A failed load leaves unknown shapes on the server: what is drawn then is unsaved in any case. */
  const isUnsaved = () =>
    h.isEdit &&
    !sameShapes(
      drawnNow(),
      records.flatMap((record) => record.drawn),
    )

  // ---- what is not saved outlives the app
  const { userID, userId } = h.userInfo ?? {}
  const place = `draft:${userID || userId}:ranges:${h.rowData.UNIFIEDCODE}:${h.Code}`
  const drawnAnew = () => drawnNow().filter((shape) => !originOf(shape))
  function draftOf(shapes: DrawFeature[]): Draft {
    const isKnown = state.value === 'ready' || state.value === 'saving'
    return {
      LAYERID: current.value.LAYERID,
      online,
      records: isKnown ? records : undefined,
      shapes: shapes.map((shape) => ({ of: records.indexOf(originOf(shape) as LoadedRange), shape })),
      sent,
    }
  }
  let saidThatItIsFull = false
  function isFull() {
    if (!saidThatItIsFull) messages.toast('手机存储空间不足，没保存的范围可能丢失，请尽快保存')
    saidThatItIsFull = true
  }
  const draft = rangeDraft(
    place,
    () => (isUnsaved() ? draftOf(drawnNow()) : undefined),
    () => (drawnAnew().length ? draftOf(drawnAnew()) : undefined),
    isFull,
  )
  const keep = () => h.isEdit && draft.keep()
  const keepNow = async () => void (h.isEdit && (await draft.keepNow()))
  document.addEventListener('visibilitychange', keepNow)
  onUnmounted(() => document.removeEventListener('visibilitychange', keepNow))

  async function wantsBack(): Promise<boolean | undefined> {
    const text = '上次画的范围没有保存，是否恢复？'
    const answer = await messages.dialog({ title: TITLE, text, ok: '恢复', cancel: '不恢复' })
    if (answer !== 'cancel') return answer === 'ok' || undefined
    // The back key answers "cancel" as well, perhaps by mistake, and a deleted draft is gone for good.
    const sure = { title: TITLE, text: '上次画的范围将被删除，无法找回。', ok: '删除', cancel: '恢复' }
    const given = await messages.dialog(sure)
    return given === 'dismissed' ? undefined : given === 'cancel'
  }

  /** Drawn without a network where the phone held nothing of the layer, which the server has shown by now. */
  function isNewThere(last: Draft): boolean {
    const came = records.some(({ stored }) => last.sent.includes(stored.BOUNDARY))
    return online && !last.online && last.records?.length === 0 && state.value === 'ready' && !came
  }

  async function restore(last: Draft) {
    const fresh = drawnAnew()
    const of = (at: number) => last.shapes.filter((one) => one.of === at).map(({ shape }) => shape)
    if (isNewThere(last)) return void editor().addDrawDataFeatrues(of(-1))
    if (last.records) {
      editor().addDrawDataFeatrues([], true)
      records = last.records
      records.forEach((record, at) => editor().addDrawDataFeatrues(of(at), false, record))
    }
    editor().addDrawDataFeatrues([...of(-1), ...(last.records ? fresh : [])])
    sent = last.sent
    // Drawn without a network, it waits on the phone; the other way round it is put there.
    if (online && !last.online) toPhone()
    else if (!online && last.online && last.records) await moveToPhone()
    if (last.records) state.value = 'ready'
  }

  /** Until it is answered, the layer stays. */
  let asking = false
  async function start() {
    const left = () => (h.isEdit ? draft.last() : undefined)
    // What is drawn from here on is on the layer that it belongs to.
    const before = await left()
    const layer = rangeLayers.find(({ LAYERID }) => LAYERID === before?.LAYERID)
    if (layer && layer !== current.value) choose(layer)
    // Whoever left during a save is back before its end: it is neither offered again nor sent twice.
    await navigator.locks.request(place, () => undefined)
    const last = before && (await left())
    asking = !!last
    if (!last && h.isEdit) void draft.answered()
    await load()
    if (!last) return
    // It was saved after all, and the answer was lost with the app.
    const isThere =
      state.value === 'ready' &&
      sameShapes(
        last.shapes.map(({ shape }) => shape),
        records.flatMap((record) => record.drawn),
      )
    const wanted = isThere ? false : await wantsBack()
    if (wanted === undefined) return
    asking = false
    if (wanted) await restore(last)
    await draft.answered()
    // Given up with the layer that it was drawn on.
    if (!wanted && layer !== rangeLayers[0] && !isUnsaved()) await change(rangeLayers[0]!)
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
    const shown = drawnNow()
    for (const record of records) record.drawn = shown.filter((shape) => originOf(shape) === record)
    if (damaged) messages.toast(`有 ${damaged} 处范围数据无法识别，已原样保留`)
  }

  async function load() {
    const mine = ++turn
    const layer = current.value
    records = []
    sent = []
    state.value = 'loading'
    showPoint()
    if (h.loginflag && host()?.isOffline() === false) {
      const isWaiting = await host()!.isWaiting(layer)
      if (mine !== turn) return
      if (isWaiting) {
        toPhone()
        messages.toast('这是手机上还没有上传的范围')
      } else toServer()
    } else if (online && host()?.isOffline()) await moveToPhone()
    if (mine !== turn) return
    let found = await store.load(layer)
    if (!found && online && mine === turn && (await host()?.goOnOffline()) && (await moveToPhone()))
      found = await store.load(layer)
    // Shapes of a layer that was left meanwhile belong nowhere here.
    if (mine !== turn) return
    if (!found) {
      state.value = 'failed'
      messages.toast('范围没有加载出来，请重新加载')
      return
    }
    show(found)
    state.value = 'ready'
    renewCopy()
    if (!online && h.loginflag && !found.length && !read.has(layer))
      messages.toast(`手机上没有“${layer.SPATIALNAME}”，服务器上可能已经画过`)
  }

  /** Nobody waits for the disk. */
  function renewCopy(): void {
    const ranges = records.map(({ stored }) => stored)
    if (online && ranges.length) void host()?.renew(asRows(h, current.value, ranges))
  }

  const leaveUnsaved = async (text: string) =>
    !isUnsaved() || (await messages.dialog({ title: TITLE, text, ok: '不保存', cancel: '继续画图' })) === 'ok'

  /** For a page that is about to close with its map. What it gets gives up the drawing as it is now, and no later shape. */
  async function leave() {
    // A save goes on by itself.
    const isSaving = state.value === 'saving'
    if (!isSaving && !(await leaveUnsaved('还有没保存的范围，提交后会丢失'))) return false
    const given = drawnNow()
    return async () => {
      if (isSaving || state.value === 'saving' || !sameShapes(given, drawnNow())) return
      const dropped = draft.drop()
      bridge.finish(dropped)
      await dropped
    }
  }
  bridge.self.options.drawing = { leave } satisfies RangeDrawing

  async function change(layer: RangeLayer) {
    if (state.value === 'saving' || asking) return
    if (!(await leaveUnsaved(`“${current.value.SPATIALNAME}”还没有保存，切换后会丢失`))) return
    if (online && state.value === 'ready') read.set(current.value, records)
    choose(layer)
    editor().addDrawDataFeatrues([], true)
    await load()
  }

  // ---- saving
  function toServer() {
    online = true
    store = onlineStore(h, messages)
  }
  function toPhone() {
    online = false
    store = localStore(h, bridge.db, true)
  }
  /** What was read from the server goes along, so that the upload changes it and makes nothing anew. */
  async function moveToPhone(): Promise<boolean> {
    const here = current.value
    if (state.value !== 'loading') read.set(here, records)
    for (const layer of new Set([here, ...read.keys()])) {
      const ranges = (read.get(layer) ?? []).map(({ stored }) => stored)
      const went = await host()?.takeAlong(asRows(h, layer, ranges))
      if (!went && layer === here) return false
      if (!went) read.delete(layer)
      else if (read.has(layer)) read.set(layer, [])
    }
    toPhone()
    return true
  }
  /** The network is back, and the phone holds nothing of the layer: what was drawn joins what the server has. */
  async function joinServer() {
    const there = await onlineStore(h, messages).again(current.value)
    // What may have arrived from here is looked for by the upload.
    if (!there || there.some(({ BOUNDARY }) => sent.includes(BOUNDARY))) return
    toServer()
    show(there)
  }

  type Whose = 'mine' | 'theirs' | 'both'
  async function whose(there: StoredRange[]): Promise<Whose | undefined> {
    const count = (shapes: unknown[]) => `${shapes.length} 个图形`
    const theirs = there.flatMap(({ BOUNDARY }) => readBoundary(BOUNDARY) ?? [])
    const answer = await messages.sheet(
      [`两个都保留`, `手机上的：${count(drawnNow())}`, `服务器上的：${count(theirs)}`],
      `“${current.value.SPATIALNAME}”手机上改了，服务器上也有人改了。保留哪一个？`,
    )
    return answer === undefined ? undefined : (['both', 'mine', 'theirs'] as const)[answer]
  }

  /** Why it is not saved: a text, '' without an answer; or the person has yet to say, or has chosen what is there. */
  type End = 'saved' | 'later' | 'theirs' | { reason: string }

  async function write(): Promise<End> {
    const layer = current.value
    let shapes = drawnNow()
    const there = (await store.again(layer))?.filter(isReadable)
    if (!there) return { reason: '' }
    if (isChangedThere(records, there, sent)) {
      const stays = isUnsaved() ? await whose(there) : 'theirs'
      if (!stays) return 'later'
      if (stays === 'theirs') {
        editor().addDrawDataFeatrues([], true)
        show(there)
        return 'theirs'
      }
      const added = newShapes(records, there, sent)
      records = adopt(records, there)
      if (stays === 'both') {
        records.forEach((record, at) => editor().addDrawDataFeatrues(added[at], false, record))
        shapes = drawnNow()
      }
    } else records = adopt(records, there)

    for (const { record, BOUNDARY } of planSave(shapes, originOf, records)) {
      const tried = sent.at(-1)
      sent.push(BOUNDARY)
      // On the disk before it is sent: whatever ends the app now, it is known again.
      await keepNow()
      const stored = await store.save(layer, BOUNDARY, record?.stored, tried)
      if (typeof stored === 'string') {
        if (stored) sent.pop()
        return { reason: stored }
      }
      const written = record ?? { stored, kept: [], drawn: [] }
      if (!record) records.push(written)
      written.stored = stored
      written.drawn = (readBoundary(BOUNDARY) ?? []).slice(0, -written.kept.length || undefined)
    }
    sent = []
    renewCopy()
    return 'saved'
  }

  async function saveAll() {
    if (!online && !records.length && host()?.isOffline() === false) await joinServer()
    const isNew = !records.length
    const isGone = online && host()?.isOffline()
    let end: End = isGone && !(await moveToPhone()) ? { reason: '' } : await write()
    // Only silence can mean that the network is gone.
    if (typeof end === 'object' && !end.reason && online && (await host()?.goOnOffline()) && (await moveToPhone()))
      end = await write()
    state.value = 'ready'
    await keepNow()
    if (end === 'later') return messages.toast('还没有保存，画的范围还在')
    if (end === 'theirs') return messages.toast('现在显示的是服务器上的范围')
    const saved = end === 'saved'
    const isUnheard = online && sent.length > 0
    const reason = typeof end === 'object' ? end.reason || (isUnheard ? NOBODY_KNOWS : '') : ''
    messages.toast(store.outcome(saved, isNew) + reason, saved ? { icon: 'success' } : {})
  }

  /** A shape of one or two corners can't be saved; its person may not be done with it. */
  async function dropsSketch() {
    if (!isSketchTooShort(stateOf(editor()))) return true
    const text = '有一个图形还没画完，点太少，不会保存。'
    return (await messages.dialog({ title: TITLE, text, ok: '保存其他图形', cancel: '继续画图' })) === 'ok'
  }

  async function save() {
    if (state.value !== 'ready' || !(await dropsSketch()) || state.value !== 'ready') return
    state.value = 'saving'
    editor().getFeatrues()
    // A tap on what is saved chooses it and begins nothing new.
    rest(stateOf(editor()))
    const saving = navigator.locks.request(place, saveAll)
    // Whoever leaves meanwhile has it saved all the same.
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
    /** It is given up. */
    drop: draft.drop,
  }
}
