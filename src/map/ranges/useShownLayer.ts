/* The range layer that the map shows. Loads its records, and draws their shapes for the user to change. */
import { ref, shallowRef } from 'vue'
import { rangeLayers, type RangeLayer } from '@/core/ranges'
import type { Messages } from '@/platform/types'
import { stateOf, type VectorEditor } from '../editor/editor'
import { listDrawnShapes, sourceRecordOf } from '../editor/featureList'
import { haveSameShapes, parseBoundary, type ShownRecord, type StoredRecord } from './rangeRecords'
import type { SwitchingStore } from './switchingStore'

export type ShownLayer = ReturnType<typeof useShownLayer>

/** `isEdit`: whether the user may draw. `showPoint`: marks the hazard point, and centres the map on it. */
export function useShownLayer(
  messages: Messages,
  isEdit: boolean,
  store: SwitchingStore,
  editor: () => VectorEditor,
  showPoint: () => void,
) {
  const currentLayer = shallowRef(rangeLayers[0]!)
  /** `useRanges` also sets this state during a save, and `useRangeDraft` when a draft replaces the loaded records. */
  const state = ref<'loading' | 'ready' | 'failed' | 'saving'>('loading')
  /**
   * The records of the layer, as they were loaded or last saved. Shapes that the user draws are not in them yet. A save
   * and a restored draft also change the records, and `unconfirmedSaves`.
   */
  const records = shallowRef<ShownRecord[]>([])
  /** The `BOUNDARY` of each unconfirmed save since the last successful save or load of the layer. */
  const unconfirmedSaves = shallowRef<string[]>([])
  let loadCount = 0

  /** Returns the shapes that the map shows now: those of the records, with the user's changes, and new ones. */
  const shapesOnMap = () => listDrawnShapes(stateOf(editor()))
  const storedRecords = () => records.value.map(({ stored }) => stored)
  const loadedShapes = () => records.value.flatMap((record) => record.drawn)
  /** Whether the drawn shapes differ from the loaded shapes. After a failed load every drawn shape is unsaved. */
  const hasUnsavedShapes = () => isEdit && !haveSameShapes(shapesOnMap(), loadedShapes())
  /** Whether the user has no unsaved shapes, or agrees to lose them. `text`: the question. */
  const confirmLosingShapes = async (text: string) =>
    !hasUnsavedShapes() || (await messages.dialog({ title: '提示', text, ok: '不保存', cancel: '继续画图' })) === 'ok'

  /** Draws the shapes of the records. `sourceRecordOf` then returns the record of a shape. */
  function showRecords(found: StoredRecord[]) {
    let damagedCount = 0
    const readableRecords: ShownRecord[] = []
    for (const stored of found) {
      const shapes = parseBoundary(stored.BOUNDARY)
      if (!shapes) {
        damagedCount++
        continue
      }
      const record: ShownRecord = { stored, kept: [], drawn: [] }
      record.kept = editor().addDrawDataFeatrues(shapes, false, record)
      damagedCount += record.kept.length
      readableRecords.push(record)
    }
    records.value = readableRecords
    const shownShapes = shapesOnMap()
    for (const record of readableRecords) record.drawn = shownShapes.filter((shape) => sourceRecordOf(shape) === record)
    if (damagedCount) messages.toast(`有 ${damagedCount} 处范围数据无法识别，已原样保留`)
  }

  async function loadLayer() {
    const ownLoad = ++loadCount
    const layer = currentLayer.value
    records.value = []
    unconfirmedSaves.value = []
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

  /** Selects a layer without loading it. New shapes get its colour. */
  function selectLayer(layer: RangeLayer) {
    currentLayer.value = layer
    editor().setFeatureFillColor(layer.colour)
    editor().setFeatureStrokeColor(layer.colour)
  }

  async function switchLayer(layer: RangeLayer) {
    if (state.value === 'saving') return
    if (!(await confirmLosingShapes(`“${currentLayer.value.SPATIALNAME}”还没有保存，切换后会丢失`))) return
    if (state.value === 'ready') store.rememberRecords(currentLayer.value, storedRecords())
    selectLayer(layer)
    editor().addDrawDataFeatrues([], true)
    await loadLayer()
  }

  return {
    currentLayer,
    state,
    records,
    unconfirmedSaves,
    shapesOnMap,
    storedRecords,
    loadedShapes,
    hasUnsavedShapes,
    confirmLosingShapes,
    showRecords,
    loadLayer,
    selectLayer,
    switchLayer,
  }
}
