/* The layer catalogue: base maps and overlays that a deployment offers. */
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
  /** The chosen one. */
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
  /** In the catalogue's order; the first is shown at the start. */
  maplist: BaseMap[]
  gisLayer: GisNode[]
}

const withKeys = (nodes: GisNode[]): GisNode[] =>
  nodes.map((node) => ({ ...node, nodeKey: NewGuid(), progress: 70, children: withKeys(node.children) }))

/** Every key but the overlay tree's is a base map. */
export function readCatalogue(text: string): Catalogue {
  const { gisLayer, ...baseMaps } = JSON.parse(
    text.replaceAll('{tileServer}', mapSettings.tileServer).replaceAll('{tileServer2}', mapSettings.tileServer2),
  ) as Record<string, unknown>
  if (!gisLayer) throw new Error('GIS数据不能为空！')
  return { maplist: Object.values(baseMaps) as BaseMap[], gisLayer: withKeys(gisLayer as GisNode[]) }
}

let catalogue: Catalogue | undefined

/** Read before a page with a map is built, so that its first tiles are known at once. false: there can be no map. */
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
