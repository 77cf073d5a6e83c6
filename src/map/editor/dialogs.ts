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

interface Actions {
  save(a: ShapeAttributes): void
  editShape(): void
  showPoint?(a: ShapeAttributes): void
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
  const closeAndRun = (action?: (a: ShapeAttributes) => void) => (a: ShapeAttributes) => {
    e.closeDialog?.()
    action?.(a)
  }
  const app = createApp(AttributeDialog, {
    rows,
    initialValues,
    place: setLayerPosition(at.x, at.y, e.shell.mapDiv.getBoundingClientRect(), DIALOG_SIZE),
    onSave: closeAndRun((a) => {
      actions.save(a)
      clearPointLayer(e)
    }),
    onEditShape: closeAndRun(actions.editShape),
    onShowPoint: closeAndRun(actions.showPoint),
    onClose: closeAndRun(() => endTool(e)),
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
    save(a) {
      if (!dialogRowsFor(shape).point) shape.set('linetype', a.lineType)
      applyAttributes(shape, a)
      setShapeName(e, shape, a.name)
      e.selectFeatures = []
    },
    editShape() {
      selectShapes(e, [shape])
      editShape(e, shape)
    },
    showPoint(a) {
      const id = shape.getId()
      removeShape(e, shape)
      const placed = showPoint(e, id, a.longitude, a.latitude, a.icon)
      if (placed && shape.get('featureName') !== undefined) placed.set('featureName', shape.get('featureName'))
    },
  })
}

/** Opens the dialog for all shapes that the dragged box touches. If the box touches no shape, closes the dialog. */
export function afterMapBoxSelect(e: EditorState, at: { x: number; y: number }) {
  const selection = e.selectFeatures
  if (!selection.length) return e.closeDialog?.()
  openDialog(e, { outline: true, fill: true }, createAttributesForSelection(selection), at, {
    save: (a) =>
      selection.forEach((shape) => applyAttributes(shape, { ...a, icon: readAttributes(shape).icon }, fillColour(a))),
    editShape: () => editShape(e),
  })
}
