/* The panel that shows and hides map layers by their names. */
import { createApp, reactive } from 'vue'
import LayerTree from './LayerTree.vue'
import { addVectorLayer, addVorandelLayer } from './customLayers'
import { findLayersByName, uuid, type EditorState } from './state'

export interface LayerNode {
  id: string
  text: string
  /** Name of the map layers that this node shows and hides. */
  value: string
  parentnodes: '0'
  checkstate: 0 | 1
  showcheck: true
  isexpand: false
  complete: true
  hasChildren: false
  ChildNodes: LayerNode[]
}

const node = (text: string, value = text, id = uuid()): LayerNode => ({
  id,
  text,
  value,
  parentnodes: '0',
  checkstate: 1,
  showcheck: true,
  isexpand: false,
  complete: true,
  hasChildren: false,
  ChildNodes: [],
})

function startNodes({ options: o }: EditorState): LayerNode[] {
  return [
    node('底图', 'baseLayer', 'baseLayer'),
    node('底图注记', 'zjLayer', 'zjLayer'),
    ...(o.boundWKT?.length ? [node('剪切范围', 'cutLayer', 'cutLayer')] : []),
    ...(o.VorandelLayerList ?? []).map((layer) => node(layer.dataserverkey)),
    ...[o.wmsLayerList, o.wmtsLayerList, o.vectorLayerList].flatMap((list) =>
      (list ?? []).map((layer: { layerName: string }) => node(layer.layerName)),
    ),
  ]
}

/** Shows the layer panel, despite its name, if the layout has a place for this panel. */
export function GetTree(e: EditorState) {
  const treeElement = e.shell.me.querySelector<HTMLElement>('#itemTree')
  if (!treeElement) return
  const nodes = reactive(startNodes(e))
  const app = createApp(LayerTree, {
    nodes,
    onToggle(changed: LayerNode) {
      changed.checkstate = changed.checkstate === 1 ? 0 : 1
      findLayersByName(e.map, changed.value).forEach((layer) => layer.setVisible(changed.checkstate === 1))
    },
    onAdd(kind: 'server' | 'geojson', fields: Record<'name' | 'url' | 'zeroLevelSize' | 'opacity', string>) {
      const { name, url } = fields
      nodes.push(node(name))
      if (kind === 'geojson') return addVectorLayer(e, [{ layerName: name, geoJsonUrl: url }])
      addVorandelLayer(e, [
        {
          dataserverkey: name,
          url,
          tilesize: 512,
          zerolevelsize: Number(fields.zeroLevelSize),
          opacity: Math.min(1, Math.max(0, Number(fields.opacity))),
        },
      ])
    },
  })
  const tree = app.mount(treeElement) as InstanceType<typeof LayerTree>
  e.shell.me.querySelector('.add-layer')?.addEventListener('click', () => tree.open())
}

/**
 * Prepares the buttons of the layer panel: "收缩" hides the panel, so that the map has the whole width; "展开" shows it.
 */
export function setUpFoldButtons(e: EditorState, resized: () => void) {
  const panel = e.shell.me.querySelector<HTMLElement>('.ui-layout-west')
  const shutUp = e.shell.me.querySelector<HTMLElement>('.sidebar-shutup')
  const showOn = e.shell.me.querySelector<HTMLElement>('.sidebar-showon')
  if (!panel || !shutUp || !showOn) return
  const fold = (folded: boolean) => {
    panel.classList.toggle('folded', folded)
    showOn.hidden = !folded
    setTimeout(resized, 300)
  }
  shutUp.addEventListener('click', () => fold(true))
  showOn.addEventListener('click', () => fold(false))
}
