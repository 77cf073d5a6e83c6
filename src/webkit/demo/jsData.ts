/* Sample data of the map-kit demo. */
import type { StoredTilesRecord, PublicTilesRecord, TileServerRecord } from '@/map/kit/aboutLayer'
import type { GisTreeData } from '@/map/kit/gisTree'
import { mapSettings } from '@/map/web/settings'

/**
 * The kind is used twice in the path, as a folder and in lower case as the file name, so 'GIS'
 * ends in `GIS/gis.ashx`. The server address is read at each call, so the settings must be loaded
 * before.
 */
const service = (kind: 'DOM' | 'GIS') => {
  const page = `/Vorandel.Server/Service/${kind}/${kind.toLowerCase()}.ashx`
  return mapSettings.tileServer + page
}

export type WithLabelLayer<T> = T & { zjlayer: T }
/**
 * The labels are not a nested record as in `WithLabelLayer`: two extra fields name them, and both
 * layers share `url`.
 */
export interface OnlineBaseMapRecord extends PublicTilesRecord {
  zjSourcePackageKey: string
  zjLayerName: string
}

const onServer = (dataserverkey: string, layerName: string): TileServerRecord => ({
  dataserverkey,
  url: service('DOM'),
  tilesize: 512,
  zerolevelsize: 36,
  layerName,
})
/**
 * The folder is put together from the name, so '全球天地图影像' gives `./全球天地图/全球天地图影像0-4`.
 */
const onDisk = (name: string, layerName: string, imageType: string): StoredTilesRecord => ({
  url: `./全球天地图/${name}0-4`,
  tilesize: 512,
  zerolevelsize: 36,
  layerName,
  imageType,
})
const online = (
  sourcePackageKey: PublicTilesRecord['sourcePackageKey'],
  zjSourcePackageKey: string,
): OnlineBaseMapRecord => ({
  // If `url` is empty, the map service from the settings of the deployment is used.
  sourcePackageKey,
  url: '',
  tilesize: 256,
  zerolevelsize: 36,
  layerName: 'baseLayer',
  zjSourcePackageKey,
  zjLayerName: 'zjLayer',
})

// ---- overlays
const GROUPS = ['基础地理', '基础地质', '50万环境地质图']
/**
 * `group` is an index into `GROUPS`, `world` selects the extent of the whole globe, and `more`
 * holds fields that replace the defaults of the entry.
 */
type Overlay = [group: 0 | 1 | 2, name: string, key: string, size: number, levels: number, world?: 1, more?: object]
const OVERLAYS: Overlay[] = [
  [0, '基础底图', 'CityBoundary36', 36, 14, 1],
  [0, '国界', '国界S', 36, 4, 1],
  [0, '省界', '省界S', 36, 6, undefined, { IsChecked: true }],
  [0, '县界', '县界S', 4.5, 5, undefined, { IsChecked: true }],
  [0, '水系', '水系S', 9, 5],
  [0, '公路', '公路S', 9, 5],
  [0, '铁路', '铁路S', 9, 5],
  [1, '全球地质图', '全球地质图S', 36, 4, 1],
  [1, '全球地质world', '全球地质world', 36, 5, 1],
  [1, '全球地质worldmap', '全球地质worldmap', 36, 5, 1, { FileExt: 'jpg' }],
  [1, '全国250万地质图', '全国250W地质图S', 4.5, 6],
  [1, '全国50万地质图', '全国50W地质图S', 36, 11],
  [2, 'Morvale', '50W环境地质图MorvaleS', 4.5, 7],
]
const extent = (MinX: string, MinY: string, MaxX: string, MaxY: string) => ({ MinX, MinY, MaxX, MaxY })
const node = (id: string, text: string) => ({ id, key: id, text, iconCls: '', state: '', checked: false })

/**
 * A function and not a constant, because `LayerUrl` and `Legend` need the loaded settings. `more`
 * is spread last, so `IsChecked: true` wins over the default false. In `TreeJson`, a leaf has the
 * overlay's `LayerService` as its id, which ties the node to its entry, and the id of a group ends
 * in '#'.
 */
const overlays = (): GisTreeData & { ErroMsg: string } => ({
  ErroMsg: '',
  GlobeEntitys: OVERLAYS.map(([group, LayerName, LayerService, Coordinate, Level, world, more]) => ({
    GroupType: GROUPS[group],
    LayerName,
    LayerService,
    LayerUrl: service('GIS'),
    IsChecked: false,
    Coordinate,
    Level,
    FileExt: 'png',
    BdUrl: '',
    ...(world ? extent('-180', '-90', '180', '90') : extent('70', '0', '140', '60')),
    Legend: group === 2 ? `${mapSettings.tileServer}/Legend/${LayerService}.png` : '',
    ...more,
  })),
  TreeJson: JSON.stringify(
    GROUPS.map((group, i) => ({
      ...node(`${group}#`, group),
      children: OVERLAYS.filter(([of]) => of === i).map(([, name, key]) => node(key, name)),
    })),
  ),
})

/**
 * The eleven towns get the bar values 12 + (i * 7) % 23, which stay between 12 and 34: i = 3 gives
 * 33, i = 4 gives 17. `colorList` has 15 entries, enough for one per bar.
 */
const TOWNS = '都江堰 彭州 崇州 大邑 邛崃 汶川 茂县 北川 石棉 西昌 巫溪'.split(' ')
/**
 * The seven days give `login` values from 120 to 330 and `sign` values from 10 to 46, all
 * positive, as the logarithmic axis of the line chart needs.
 */
const DAYS = [...'一二三四五六日']

/**
 * Returns the sample data. Call this after the settings of the deployment were loaded, because the data contains the
 * URLs of servers.
 */
export const createDemoData = () => ({
  baseMapIntranet: [
    { ...onServer('全国天地图地图', 'baseLayer'), zjlayer: onServer('全国天地图地图注记', 'zjLayer') },
    { ...onServer('全国天地图影像', 'baseLayer'), zjlayer: onServer('全国天地图影像注记', 'zjLayer') },
  ],
  baseMapOffline: [
    { ...onDisk('全球天地图地图', 'baseLayer', 'jpg'), zjlayer: onDisk('全球天地图地图注记', 'zjLayer', 'png') },
    { ...onDisk('全球天地图影像', 'baseLayer', 'jpg'), zjlayer: onDisk('全球天地图影像注记', 'zjLayer', 'png') },
  ],
  baseMapOnline: [online('vec_c', 'cva_c'), online('img_c', 'cia_c')],
  /** The base maps of the selected source: offline, intranet or online. */
  baseMap: [] as (WithLabelLayer<TileServerRecord> | WithLabelLayer<StoredTilesRecord> | OnlineBaseMapRecord)[],
  GISData: overlays(),
  lonlatArr: [
    [113.4736, 42.2145],
    [117.4736, 40.2145],
    [115.4736, 36.2145],
    [118.4736, 34.2145],
  ] as [number, number][],
  colorList:
    '#C1232B #B5C334 #FCCE10 #E87C25 #27727B #FE8463 #9BCA63 #FAD860 #F3A43B #60C0DD #D7504B #C6E579 #F4E001 #F0805A #26C0C0'.split(
      ' ',
    ),
  chartData: {
    barData: TOWNS.map((name, i) => ({ name, data: 12 + ((i * 7) % 23) })),
    lineData: DAYS.map((name, i) => ({ name, login: 120 + i * 35, sign: 10 + i * 6 })),
    pieData: ['滑坡', '崩塌', '泥石流', '地面塌陷', '地裂缝'].map((name, i) => ({ value: 335 - i * 60, name })),
  },
})
export type DemoData = ReturnType<typeof createDemoData>
