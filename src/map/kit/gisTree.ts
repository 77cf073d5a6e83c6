/* Panel beside the list of base maps, in which the user shows and hides overlays. */
import type Map from 'ol/Map.js'
import { Vorandel } from '../tiles/layers'
import { aboutLayer } from './aboutLayer'
import './kit.css'

interface TreeNode {
  /** If the node has no children: key of the overlay's data on the tile server. */
  id: string
  text: string
  checked: boolean
  children?: TreeNode[]
}
export interface GisTreeData {
  /** The tree, as JSON text. */
  TreeJson: string
  GlobeEntitys: { LayerService: string; LayerUrl: string }[]
}

/** Adds an overlay to the map. */
export function createLayer(
  map: Map,
  dataKey: string,
  url: string,
  tileSize: number,
  zeroLevelSize: number,
  name: string,
) {
  const layer = Vorandel.newVorandelLayer(dataKey, url, tileSize, zeroLevelSize, name)
  layer.setOpacity(0.7)
  layer.setZIndex(99)
  map.addLayer(layer)
  return layer
}

const leaves = (node: TreeNode): TreeNode[] => (node.children?.length ? node.children.flatMap(leaves) : [node])

/** Fills the panel with checkboxes. The checkbox of a group applies to all overlays in it. */
export function initLayersData(map: Map, list: HTMLElement, data: GisTreeData) {
  const services = new globalThis.Map(data.GlobeEntitys.map((entry) => [entry.LayerService, entry]))
  const boxes = new globalThis.Map<TreeNode, HTMLInputElement>()

  function setChecked(node: TreeNode, checked: boolean) {
    node.checked = checked
    boxes.get(node)!.checked = checked
    node.children?.forEach((child) => setChecked(child, checked))
  }
  function show(node: TreeNode) {
    for (const { id, checked } of leaves(node)) {
      aboutLayer.removeLayerByName(map, id)
      const service = services.get(id)
      if (checked && service) createLayer(map, id, service.LayerUrl, 512, 36, id)
    }
  }
  function item(node: TreeNode): HTMLElement {
    const label = document.createElement('label')
    const box = Object.assign(document.createElement('input'), { type: 'checkbox', checked: node.checked })
    boxes.set(node, box)
    box.addEventListener('change', () => {
      setChecked(node, box.checked)
      show(node)
    })
    label.append(box, node.text)
    const li = document.createElement('li')
    if (!node.children?.length) {
      li.append(label)
      return li
    }
    const folded = document.createElement('details')
    const summary = document.createElement('summary')
    const children = document.createElement('ul')
    summary.append(label)
    children.append(...node.children.map(item))
    folded.append(summary, children)
    li.append(folded)
    return li
  }
  list.replaceChildren(...(JSON.parse(data.TreeJson) as TreeNode[]).map(item))
}

/** Adds the panel beside the bar that has the link "GIS图层". Does nothing if the page has no such bar. */
export function addGisTree(map: Map, element: HTMLElement, data?: GisTreeData) {
  const link = document.querySelector('#IndexLeft-Gislayer')
  const bar = link?.closest<HTMLElement>('.Map-Table-TopTd-layer')
  if (!link || !bar?.parentElement) return

  const panel = document.createElement('div')
  Object.assign(panel, { id: 'Map-Layer-Content', className: 'Map-Table-TopTd-layer', hidden: true })
  const list = Object.assign(document.createElement('ul'), { id: 'ulGIS' })
  panel.append(list)
  panel.style.top = document.querySelector('.map-head')?.textContent ? '70px' : '44px'
  panel.style.maxHeight = `${element.clientHeight - 70}px`
  bar.style.width = '160px'
  bar.parentElement.append(panel)

  link.addEventListener('click', () => {
    panel.hidden = !panel.hidden
    panel.style.background = '#fff'
  })
  panel.addEventListener('mouseleave', () => (panel.hidden = true))
  if (data) initLayersData(map, list, data)
}
