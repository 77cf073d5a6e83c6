/* Loads the layer catalogue: the base maps and overlays that a deployment offers. */
import { http } from '@/platform/http'
import { NewGuid } from '@/core/ids'
import { mapSettings, pageAddress } from '../web/settings'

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
  note: LayerRecord
  /** Whether this base map is shown. */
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
  /** Base maps in the catalogue's order; the app starts with the first one. */
  maplist: BaseMap[]
  gisLayer: GisNode[]
}

const withKeys = (nodes: GisNode[]): GisNode[] =>
  nodes.map((node) => ({ ...node, nodeKey: NewGuid(), progress: 70, children: withKeys(node.children) }))

/** Each key of the catalogue is a base map, except `gisLayer`, the tree of overlays. */
export function readCatalogue(text: string): Catalogue {
  const { gisLayer, ...baseMaps } = JSON.parse(
    text.replaceAll('{tileServer}', mapSettings.tileServer).replaceAll('{tileServer2}', mapSettings.tileServer2),
  ) as Record<string, unknown>
  if (!gisLayer) throw new Error('GIS数据不能为空！')
  return { maplist: Object.values(baseMaps) as BaseMap[], gisLayer: withKeys(gisLayer as GisNode[]) }
}

let catalogue: Catalogue | undefined

/** Call this before a map page is built: the map then requests its first tiles at once. false: no map is possible. */
export async function loadCatalogue(): Promise<boolean> {
  if (catalogue) return true
  const reply = await http.request({ url: pageAddress('../../js/directive/mapdirective/layers.json'), method: 'GET' })
  try {
    if (reply?.statusCode === 200) catalogue = readCatalogue(JSON.stringify(reply.data))
  } catch (error) {
    console.error(error)
  }
  return catalogue !== undefined
}
export const getCatalogue = () => catalogue!
