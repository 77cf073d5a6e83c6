/*
 * The vector editor: a map on which users draw and edit shapes, and on which pages show their data. This file builds
 * the editor and lists its operations. `drawing.ts` and `selecting.ts` have the tools, `state.ts` what they share.
 */
import 'ol/ol.css'
import './editor.css'
import type Feature from 'ol/Feature.js'
import type OlMap from 'ol/Map.js'
import { toStringXY } from 'ol/coordinate.js'
import MousePosition from 'ol/control/MousePosition.js'
import ScaleLine from 'ol/control/ScaleLine.js'
import type { Extent } from 'ol/extent.js'
import WKT from 'ol/format/WKT.js'
import type BaseLayer from 'ol/layer/Base.js'
import { Vorandel, WORLD } from '../tiles/layers'
import * as custom from './customLayers'
import { addCutBoundsToLayer, changeMapData, mapCut } from './cutting'
import { afterMapBoxSelect, openAttributesDialog } from './dialogs'
import { customDraw, drawingType, keepHintAtPointer } from './drawing'
import type { ClusterMarker, DrawFeature } from './shapes'
import { addDrawDataFeatrues, drawCustomPolygon, getFeatrues } from './featureList'
import { GetTree, setUpFoldButtons } from './layerTree'
import * as markers from './markers'
import { defaluts, type EditorOptions, type ToolType } from './options'
import { moveControlsToUncoveredPart } from './margins'
import * as selecting from './selecting'
import { buildEditorLayout } from './shell'
import { EditorState, clearPointLayer, findLayersByName, removeClusterMarker, runningDrawingTool } from './state'
import { deselectShape, hideEditBox, addTransformTool } from './transform'

/**
 * Adds the coordinate readout and the scale line as OpenLayers controls, but takes the zoom
 * buttons from the page layout. A layout without these buttons still works, because each lookup
 * uses `?.`.
 */
function initMapControl(e: EditorState) {
  const { map, shell } = e
  map.addControl(
    new MousePosition({
      className: 'map_mouse-position',
      projection: 'EPSG:4326',
      // Four decimals, x before y: [94.12346, 30.5] is shown as "94.1235, 30.5000".
      coordinateFormat: (at) => toStringXY(at!, 4),
      placeholder: '',
    }),
  )
  map.addControl(new ScaleLine())
  // Returns a click handler that reads the zoom at the time of the click, so repeated clicks add
  // up: from zoom 5, two clicks on the plus button lead to 7. A view that has no zoom yet counts
  // as zoom 0.
  const zoomBy = (step: number) => () => map.getView().setZoom((map.getView().getZoom() ?? 0) + step)
  shell.me.querySelector('#zoomIn')?.addEventListener('click', zoomBy(1))
  shell.me.querySelector('.map-zoom-out')?.addEventListener('click', zoomBy(-1))
}

/**
 * Fills the map in a fixed order: layers and their data first, then the first position of the
 * view, and the view listeners last.
 */
function loadMap(e: EditorState) {
  const { options: o, map } = e
  // The `!` holds because `mapVectorEditorCtl` returns early without a first base map. The second
  // entry is optional and holds the labels.
  const labels = o.baseLayerList![1]
  if (labels) {
    const { dataserverkey, url, tilesize, zerolevelsize } = labels
    // `startNodes` in the layer tree uses the same name, 'zjLayer', to find this layer. Change
    // both together, or the checkbox stops working.
    const layer = Vorandel.newVorandelLayer(dataserverkey, url, tilesize, zerolevelsize, 'zjLayer')
    layer.setZIndex(2)
    map.addLayer(layer)
  }
  // Among layers with an equal z-index, OpenLayers draws the one added later on top, so the order
  // of this list matters.
  for (const layer of [e.vectorDrawLayer, e.vectorPonintLayer, e.rectLayer]) map.addLayer(layer)
  initMapControl(e)
  // No `origin` is passed, so `sourceRecordOf` gives `undefined` for these shapes.
  addDrawDataFeatrues(e, o.vectorDataList, true)
  custom.addVorandelLayer(e, o.VorandelLayerList)
  addCutBoundsToLayer(e)
  custom.addVectorLayer(e, o.vectorLayerList)
  custom.addWMSCustomLayers(e, o.wmsLayerList)
  custom.addWMTSCustomLayer(e, o.wmtsLayerList)
  if (o.pointSelectData) custom.addPointSelectLayer(e, o.pointSelectData)

  const view = map.getView()
  view.setCenter(o.center ?? [94, 30])
  // A zoom of 0 counts as not set here, just like a missing one.
  if (o.zoom) view.setZoom(o.zoom)
  if (o.extent) markers.zoomToExtent(e, o.extent)

  // Listen only after the view has its first position, because setting this position must not make the page load data.
  view.on('change:resolution', () => {
    // A zoom around a point other than the centre moves the centre too, so the listener below then
    // runs as well.
    markers.showCluster(e)
    markers.changeCluster(e, 'zoom')
  })
  view.on('change:center', () => {
    markers.showCluster(e)
    // Before the first zoom, `oldZoom` has only its initial value: don't report pans yet.
    if (e.levels?.oldZoom === e.zoom) markers.changeCluster(e, 'pan')
  })

  if (o.mapBoundCutWKT) {
    // Parsed once, outside the handler, because 'postrender' fires after each rendered frame of
    // the map.
    const boundPolygon = new WKT().readGeometry(o.mapBoundCutWKT)
    map.on('postrender', () => changeMapData(e, boundPolygon))
  }
}

/**
 * Maps the CSS class of a toolbar entry to its tool. It is read in both directions: from class to
 * tool on a click, and from tool to class for the highlight. Each tool may therefore appear only
 * once, or the wrong entry lights up.
 */
const DRAWING_ENTRIES: Record<string, ToolType> = {
  map_point: 'Point',
  map_line: 'LineString',
  map_polygon: 'Polygon',
  map_rect: 'Box',
  map_circle: 'Circle',
  map_arrowhead: 'Arrow',
  map_pmx: 'LineStringA',
}

/** Position of a press, in pixels of the window. */
interface Press {
  x: number
  y: number
}

/** Starts the tool of a toolbar entry. The CSS class of the entry says which tool it is. */
function accordingTypeToDraw(e: EditorState, entry: Element, lastPress: () => Press) {
  const hasClass = (name: string) => entry.classList.contains(name)
  const drawingEntry = Object.keys(DRAWING_ENTRIES).find(hasClass)
  if (drawingEntry) {
    // Complete the unfinished shape if it has enough corners. Otherwise the next tool discards it.
    selecting.completeUnfinishedShape(e)
    selecting.hideTip(e)
    // `drawingType` overwrites `e.toolType`, which the 'drawend' handler reports to
    // `featureChanged`. The previous shape has to be completed before this, or it would be
    // reported with the new tool's type.
    drawingType(e, DRAWING_ENTRIES[drawingEntry]!)
  } else if (hasClass('map_boxselect')) selecting.mapBoxSelect(e, () => afterMapBoxSelect(e, lastPress()))
  else if (hasClass('map_borderselect')) selecting.mapBorderSelect(e)
  else if (hasClass('map_cut')) void mapCut(e)
  else if (hasClass('map_end')) selecting.finishEditing(e)
  else if (hasClass('map_clear')) {
    deselectShape(e)
    selecting.clearAllShapes(e)
  }
}

/** Highlights the toolbar entry of the running drawing tool. Other tools get no highlight. */
function highlightRunningTool(e: EditorState) {
  // `e.toolType` alone is not enough: it names the tool chosen last, which may have ended since.
  const isDrawing = runningDrawingTool(e) !== undefined
  const runningEntry = Object.keys(DRAWING_ENTRIES).find((name) => isDrawing && DRAWING_ENTRIES[name] === e.toolType)
  // Visits all buttons, so the same pass that marks the new entry also unmarks the old one. If no
  // drawing tool runs, each button loses the class. A layout without a toolbar gives an empty
  // list.
  for (const entry of e.shell.toolbar?.querySelectorAll('button') ?? [])
    entry.classList.toggle('active', runningEntry !== undefined && entry.classList.contains(runningEntry))
}

/** Cancels the running tool and clears the selection. Unlike `finishEditing`, it discards the unfinished shape. */
export function cancelTool(e: EditorState) {
  selecting.removeInteraction(e)
  selecting.clearSelection(e)
  selecting.hideTip(e)
  deselectShape(e)
  // Has to come after the interaction is removed, because it checks which tool is still running.
  highlightRunningTool(e)
}

/**
 * Listens on the toolbar as a whole and finds the entry from the event target, so the entries need
 * no listeners of their own.
 */
function initToolbar(e: EditorState, lastPress: () => Press) {
  const { shell } = e
  shell.toolbar?.addEventListener('click', (event) => {
    // The target can be the icon inside a button, so search upwards for the direct child of the
    // list item. A click on the bare list item finds nothing and is ignored.
    const entry = (event.target as Element).closest('.btn_item_list li > *')
    if (!entry) return
    selecting.hideTip(e)
    shell.smoothBox.hidden = true
    accordingTypeToDraw(e, entry, lastPress)
    // Runs after the entry's action, since that action may have started or ended a tool.
    highlightRunningTool(e)
  })
  // Show the option for smooth corners beside the entries that have it.
  shell.toolbar?.addEventListener('pointerover', (event) => {
    const entry = (event.target as Element).closest<HTMLElement>('.btn_item_list li')
    if (!entry) return
    const smoothing = Boolean(entry.querySelector('.isYuanhua'))
    shell.smoothBox.hidden = !smoothing
    if (!smoothing) return
    // Both boxes are measured in window coordinates; their difference gives the position inside
    // the container. With the container at top 50, left 100 and the entry at top 120, left 400,
    // the option goes to top 74.5px, left 200px.
    const [containerBox, entryBox] = [shell.mapContainer, entry].map((element) => element.getBoundingClientRect())
    shell.smoothBox.style.top = `${entryBox!.top - containerBox!.top + 4.5}px`
    shell.smoothBox.style.left = `${entryBox!.left - containerBox!.left - 100}px`
  })
  shell.smoothBox.addEventListener('change', (event) => (e.isSmooth = (event.target as HTMLInputElement).checked))
}

/** Handles the button "删除": deletes the selected shapes. Without a selection, deletes the shape with the edit box. */
function deleteShapes(e: EditorState) {
  // End the running tool first, so that it can't go on working with a shape that is about to be
  // deleted.
  selecting.endTool(e)
  // A selection takes precedence: the shape with the edit box is removed on its own only if
  // nothing is selected.
  if (e.selectFeatures.length) selecting.delFeature(e)
  else if (e.onFeatrue) selecting.removeShape(e, e.onFeatrue)
  // Forget the shape in both cases, so that a later press of the button can't act on one that is
  // already gone.
  e.onFeatrue = undefined
  selecting.hideTip(e)
  deselectShape(e)
}

/** Only the custom layouts of some pages have these elements. */
function initCustomLayout(e: EditorState) {
  const { me } = e.shell
  me.querySelector('.cannel_action')?.addEventListener('click', () => {
    selecting.endTool(e)
    highlightRunningTool(e)
  })
  // Accepts the name as an id or as a class. A missing field reads as an empty string.
  const inputValue = (name: string) => me.querySelector<HTMLInputElement>(`#${name}, .${name}`)?.value ?? ''
  me.querySelector('#show_point, .show_point')?.addEventListener('click', () => {
    markers.showPoint(e, undefined, inputValue('_longitude'), inputValue('_latitude'), inputValue('icon-href'))
  })
}

function initControls(e: EditorState) {
  const { shell } = e
  let press: Press = { x: 0, y: 0 }
  // Listens in the capture phase, so the position is stored even if an inner element stops the
  // event. A 'pointerup' comes before its 'click', so click handlers already see the current
  // press.
  shell.me.addEventListener('pointerup', (event) => (press = { x: event.clientX, y: event.clientY }), true)
  // A function rather than the object itself, because `press` is replaced on each release.
  const lastPress = () => press

  initToolbar(e, lastPress)
  initCustomLayout(e)
  // Ends editing just as the toolbar entry `map_end` does. The highlight must be updated here,
  // because this click does not pass through the toolbar's listener.
  shell.successTip.addEventListener('click', () => {
    selecting.finishEditing(e)
    highlightRunningTool(e)
  })
  shell.restoreButton.addEventListener('click', () => selecting.restoreClearedShapes(e))
  shell.editBox.querySelector('.map_delete')?.addEventListener('click', () => deleteShapes(e))
  shell.editBox.querySelector('.map_amend')?.addEventListener('click', () => openAttributesDialog(e, lastPress()))
  document.addEventListener('keyup', (event) => {
    if (event.key === 'Escape') cancelTool(e)
  })
  e.map.on('click', (event) => selecting.onMapTap(e, event.pixel))
  keepHintAtPointer(e)
  const placeElements = () => moveControlsToUncoveredPart(e)
  // The observer reports asynchronously, so the direct call below places the controls at once.
  new ResizeObserver(placeElements).observe(shell.mapDiv)
  placeElements()
}

/** The operations that pages call on the editor. */
function operations(e: EditorState) {
  // `VectorEditor` is derived from this object, so adding, renaming or removing an entry changes
  // the type that pages use.
  const { map, shell, options } = e
  return {
    updateSize: () => map.updateSize(),
    /** Sets the fill colour for new shapes. An empty colour restores the default. */
    setFeatureFillColor: (colour: string) => void (options.featureFillColor = colour),
    // `void` drops the value of the assignment, so the caller gets `undefined` and not the colour.
    setFeatureStrokeColor: (colour: string) => void (options.featureStrokeColor = colour),
    // More than a getter: it completes an unfinished shape and removes labels and handles from the
    // map.
    getFeatrues: () => getFeatrues(e),
    setVEHeight(height: number) {
      // The change of the map's height also triggers the observer in `initControls`, which places
      // the controls again.
      shell.me.style.height = shell.mapDiv.style.height = `${height}px`
    },
    // Returns the entries that could not be read. Without `isClear`, the shapes are added to the
    // existing ones.
    addDrawDataFeatrues: (featrues?: DrawFeature[], isClear?: boolean, origin?: unknown) =>
      addDrawDataFeatrues(e, featrues, isClear, origin),
    clearDrawDataFeatrues: () => e.vectorDrawSource.clear(),
    // `customDraw` and `drawCustomPolygon` share this source, and each empties it before it
    // starts.
    clearRectLayer: () => e.rectSource.clear(),
    drawCustomPolygon: (polyWkt: string) => drawCustomPolygon(e, polyWkt),
    // The interaction stays on the map after a shape is drawn; the callback receives it and has to
    // end it.
    customDraw: (toolType: Parameters<typeof customDraw>[1], callBack: Parameters<typeof customDraw>[2]) =>
      customDraw(e, toolType, callBack),
    // Pages pass these values by position, so the order of the parameters must stay as it is. They
    // are packed into an object here.
    loadCustomLayerByVorandel: (
      layer: BaseLayer | undefined,
      dataServerKey: string,
      url: string,
      tileSize: number,
      zeroLevelSize: number,
      layerName: string,
      zIndex?: number,
      opacity?: number,
    ) =>
      void custom.loadCustomLayerByVorandel(e, {
        layer,
        dataServerKey,
        url,
        tileSize,
        zeroLevelSize,
        layerName,
        zIndex,
        opacity,
      }),
    loadCustomLayerByVorandelEx: (layers: Parameters<typeof custom.loadCustomLayerByVorandelEx>[1]) =>
      void custom.loadCustomLayerByVorandelEx(e, layers),
    loadCustomLayerByWMTS: (
      layer: BaseLayer | undefined,
      dataServerKey: string,
      url: string,
      tileMatrixSet: string,
      tileMatrixid: string,
      format: string,
      zoomlevel: number,
      tileSize: number,
      layerName: string,
      extent?: Extent,
      zIndex?: number,
      opacity?: number,
    ) =>
      void custom.loadCustomLayerByWMTS(e, {
        layer,
        dataServerKey,
        url,
        tileMatrixSet,
        tileMatrixid,
        format,
        zoomlevel,
        tileSize,
        layerName,
        extent,
        zIndex,
        opacity,
      }),
    loadCustomLayerByWMTSEx: (layers: Parameters<typeof custom.loadCustomLayerByWMTSEx>[1]) =>
      void custom.loadCustomLayerByWMTSEx(e, layers),
    loadCustomLayerByWMS: (
      layer: BaseLayer | undefined,
      url: string,
      sld: string | undefined,
      format: string,
      dataServerKey: string,
      layerName: string,
      zIndex?: number,
      opacity?: number,
    ) => void custom.loadCustomLayerByWMS(e, { layer, url, sld, format, dataServerKey, layerName, zIndex, opacity }),
    loadCustomLayerByWMSEx: (layers: Parameters<typeof custom.loadCustomLayerByWMSEx>[1]) =>
      void custom.loadCustomLayerByWMSEx(e, layers),
    /** Despite its name, only hides the layers. */
    removeCustomLayer: (name: string) => findLayersByName(map, name).forEach((layer) => layer.setVisible(false)),
    addAreaGeometry: (geometry?: Feature[], lineWidth?: number, lineColor?: string) =>
      markers.addAreaGeometry(e, geometry, lineWidth, lineColor),
    addMarkerCluster: (list?: ClusterMarker[]) => markers.addMarkerCluster(e, list),
    // Hands out the live map, so whatever a page changes on it affects the editor directly.
    getMap: (): OlMap => map,
    getdrawInteraction: () => e.drawInteraction!,
    resetMapBtnPosition: () => moveControlsToUncoveredPart(e),
    loadGeoJsonFile: (files?: Parameters<typeof custom.loadGeoJsonFile>[1]) => custom.loadGeoJsonFile(e, files),
    removeGeoJsonLayers: (name?: string | string[]) => custom.removeGeoJsonLayers(e, name),
    addLineforPoint: (points: Parameters<typeof markers.addLineforPoint>[1]) => markers.addLineforPoint(e, points),
    IsBIntersectRects: markers.IsBIntersectRects,
    IsBIntersectRect: markers.IsBIntersectRect,
    moveToAreaAtCenter: (rectangle: Parameters<typeof markers.moveToAreaAtCenter>[1]) =>
      markers.moveToAreaAtCenter(e, rectangle),
    flickerLayer: markers.flickerLayer,
    removeInteraction: () => selecting.removeInteraction(e),
    clearPointLayer: () => clearPointLayer(e),
    hideTip: () => selecting.hideTip(e),
    addLocation: (list: Parameters<typeof markers.addLocation>[1], isAmEnable?: boolean, zoomLevel?: number) =>
      markers.addLocation(e, list, isAmEnable, zoomLevel),
    addMarker: (list: markers.Marker[]) => markers.addMarker(e, list),
    removeClusterMarker: () => removeClusterMarker(e),
    setPointSelectArea: (jsonUrl: string) => custom.addPointSelectLayer(e, { geoJsonUrl: jsonUrl }),
  }
}
export type VectorEditor = ReturnType<typeof operations>

/**
 * Keyed weakly by the operations object: the entry does not keep an editor in memory once nothing
 * else refers to it.
 */
const states = new WeakMap<VectorEditor, EditorState>()
/**
 * Returns the editor's state, for pages that need more than its operations, for example the source of the drawn shapes.
 */
export const stateOf = (editor: VectorEditor) => states.get(editor)!

/** Builds the editor in a container. Without base maps it builds only the layout and returns `undefined`. */
export function mapVectorEditorCtl(me: HTMLElement, settings: Partial<EditorOptions>): VectorEditor | undefined {
  // A shallow merge: a nested object in the settings replaces the default one completely, and a
  // key that is present with the value `undefined` also overrides its default.
  const options: EditorOptions = { ...defaluts(), ...settings }
  const shell = buildEditorLayout(me, options)
  const base = options.baseLayerList?.[0]
  if (!base) return undefined

  const { dataserverkey, url, tilesize, zerolevelsize } = base
  // The layer tree looks this layer up by the name 'baseLayer'.
  const map = Vorandel.NewWebTilesMap(shell.mapDiv, 20, WORLD, dataserverkey, url, tilesize, zerolevelsize, 'baseLayer')
  const e = new EditorState(options, shell, map)
  loadMap(e)
  if (!options.isHideTreeLayer) GetTree(e)
  // Folding the panel changes the width of the map's element, and OpenLayers has to measure it
  // again to draw at the right size.
  setUpFoldButtons(e, () => map.updateSize())
  addTransformTool(e)
  initControls(e)
  hideEditBox(e)
  const ve = operations(e)
  // Register the state before the editor is handed out, because `stateOf` assumes that an entry
  // exists.
  states.set(ve, e)
  return ve
}
