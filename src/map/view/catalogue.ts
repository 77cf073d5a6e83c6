/* Loads the layer catalogue, which lists the base maps and overlays of a deployment. */
import { http } from '@/platform/http'
import { NewGuid } from '@/core/ids'
import { mapSettings, toWebFileUrl } from '../web/settings'

export interface LayerRecord {
  zIndex: number
  dataserverkey: string
  url: string
  tilesize: number
  zerolevelsize: number
  layerName: string
}
export interface BaseMap {
  imgpath: string
  map: LayerRecord
  /** Labels of the base map. */
  note: LayerRecord
  /** Whether the map shows this base map. */
  layerShadow?: boolean
}
export interface GisNode extends Partial<Omit<LayerRecord, 'layerName'>> {
  title: string
  expand: boolean
  children: GisNode[]
  nodeKey: string
  /** Opacity in percent. */
  progress: number
  checked?: boolean
}
export interface Catalogue {
  /** Base maps. A new map shows the first base map of this list. */
  maplist: BaseMap[]
  gisLayer: GisNode[]
}

const withKeys = (nodes: GisNode[]): GisNode[] =>
  nodes.map((node) => ({ ...node, nodeKey: NewGuid(), progress: 70, children: withKeys(node.children) }))

/** Parses the file of the catalogue. Its key `gisLayer` holds the tree of overlays; every other key is a base map. */
export function parseLayerCatalogue(text: string): Catalogue {
  const { gisLayer, ...baseMaps } = JSON.parse(
    text.replaceAll('{tileServer}', mapSettings.tileServer).replaceAll('{tileServer2}', mapSettings.tileServer2),
  ) as Record<string, unknown>
  if (!gisLayer) throw new Error('GIS数据不能为空！')
  return { maplist: Object.values(baseMaps) as BaseMap[], gisLayer: withKeys(gisLayer as GisNode[]) }
}

let catalogue: Catalogue | undefined

/**
 * Loads the catalogue. Call this before a map is created. Returns false if loading failed; no map can be shown then.
 */
export async function loadLayerCatalogue(): Promise<boolean> {
  if (catalogue) return true
  const reply = await http.request({ url: toWebFileUrl('../../js/directive/mapdirective/layers.json'), method: 'GET' })
  try {
    if (reply?.statusCode === 200) catalogue = parseLayerCatalogue(JSON.stringify(reply.data))
  } catch (error) {
    console.error(error)
  }
  return catalogue !== undefined
}
export const getLayerCatalogue = () => catalogue!
