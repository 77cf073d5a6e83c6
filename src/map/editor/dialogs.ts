/* Opens the attribute dialog, for one shape or for a selection. */
import type Feature from 'ol/Feature.js'
import { createApp } from 'vue'
import AttributeDialog from './AttributeDialog.vue'
import {
  applyAttributes,
  fillColour,
  readAttributes,
  dialogRowsFor,
  createAttributesForSelection,
  setLayerPosition,
  type ShapeAttributes,
  type DialogRows,
} from './attributes'
import { showPoint } from './markers'
import { editShape, endTool, removeShape, selectShapes } from './selecting'
import { clearPointLayer, type EditorState } from './state'
import { setShapeName } from './tips'

const DIALOG_SIZE = { width: 250, height: 420 }

/** What the buttons of the dialog do. `values`: what the user has entered. */
interface Actions {
  save(values: ShapeAttributes): void
  editShape(): void
  showPoint?(values: ShapeAttributes): void
}

function openDialog(
  e: EditorState,
  rows: DialogRows,
  initialValues: ShapeAttributes,
  at: { x: number; y: number },
  actions: Actions,
) {
  e.closeDialog?.()
  const container = document.createElement('div')
  e.shell.mapContainer.append(container)
  const app = createApp(AttributeDialog, {
    rows,
    initialValues,
    place: setLayerPosition(at.x, at.y, e.shell.mapDiv.getBoundingClientRect(), DIALOG_SIZE),
    onSave(values: ShapeAttributes) {
      e.closeDialog?.()
      actions.save(values)
      clearPointLayer(e)
    },
    onEditShape() {
      e.closeDialog?.()
      actions.editShape()
    },
    onShowPoint(values: ShapeAttributes) {
      e.closeDialog?.()
      actions.showPoint?.(values)
    },
    onClose() {
      e.closeDialog?.()
      endTool(e)
    },
  })
  app.mount(container)
  e.closeDialog = () => {
    app.unmount()
    container.remove()
    e.closeDialog = undefined
  }
}

/** Opens the dialog for the shape whose edit box is open. If no edit box is open, uses the first selected shape. */
export function openAttributesDialog(e: EditorState, at: { x: number; y: number }) {
  const shape: Feature | undefined = e.onFeatrue ?? e.selectFeatures[0]
  if (!shape) return
  openDialog(e, dialogRowsFor(shape), readAttributes(shape), at, {
    save(values) {
      applyAttributes(shape, values)
      setShapeName(e, shape, values.name)
      e.selectFeatures = []
    },
    editShape() {
      selectShapes(e, [shape])
      editShape(e, shape)
    },
    showPoint({ longitude, latitude, icon }) {
      removeShape(e, shape)
      const newPoint = showPoint(e, shape.getId(), longitude, latitude, icon)
      const name = shape.get('featureName')
      if (newPoint && name !== undefined) newPoint.set('featureName', name)
    },
  })
}

/** Opens the dialog for all shapes that the dragged box touches. If the box touches no shape, closes the dialog. */
export function afterMapBoxSelect(e: EditorState, at: { x: number; y: number }) {
  const selection = e.selectFeatures
  if (!selection.length) return e.closeDialog?.()
  openDialog(e, { outline: true, fill: true }, createAttributesForSelection(selection), at, {
    save(values) {
      // The dialog for a selection has no fields for the icon and the line type: each shape keeps its own.
      for (const shape of selection)
        applyAttributes(shape, { ...values, icon: readAttributes(shape).icon, lineType: undefined }, fillColour(values))
    },
    editShape: () => editShape(e),
  })
}
