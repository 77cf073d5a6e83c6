/* The layers of the map page: for each one its server fields, labels, icons and filters. */
import { withAllOption } from '@/record/list/table'
import type { LayerType } from '@/common/script/mapview'
import type { FilterMenu } from '@/components/list/DropdownBar.vue'
import { caseIcon, HAZARD_TYPES, readNonZeroPosition, hazardMarkerIcon } from '@/core/mapSymbols'
import { kindFacts } from '@/core/kinds'
import type { QueryInput, Route, Row } from '@/platform/types'

/**
 * Filter that all layers share. Each layer sends the region and the fields in its `serverFields` to the server. The
 * other fields keep their values for the layers that use them.
 */
export interface LayerFilter {
  name: string
  type: string
  alarm: string
  disaster: string
  danger: string
  station: string
  sort: string
  province: string
  city: string
  county: string
}
export const createEmptyFilter = (): LayerFilter => ({
  name: '',
  type: '',
  alarm: '',
  disaster: '',
  danger: '',
  station: '',
  sort: '',
  province: '',
  city: '',
  county: '',
})

type Field = keyof LayerFilter
const menu = (field: Field, title: string, options: FilterMenu['options']): FilterMenu => ({
  title,
  field,
  options: withAllOption(options, title),
})
const SIZES = ['小型', '中型', '大型', '特大型']
const sizes = (codes: string): FilterMenu['options'] => SIZES.map((value, n) => ({ key: codes[n]!, value }))
const menus = {
  type: menu(
    'type',
    '类型',
    HAZARD_TYPES.map(({ name, value }) => ({ key: value, value: name })),
  ),
  alarm: menu('alarm', '险情', sizes('1234')),
  disaster: menu('disaster', '灾情', sizes('DCBA')),
  danger: menu('danger', '险情', sizes('DCBA')),
  station: menu('station', '雨量站级别', [
    { key: '4', value: '国家级' },
    { key: '14', value: '区域级' },
  ]),
  sort: menu('sort', '排序', [
    { key: 'OCCURTIME', value: '时间' },
    { key: 'XZQH', value: '行政区划' },
  ]),
}

export interface Layer {
  kind: LayerType
  label: string
  /** Icon of the layer, a file in `static/img/`. */
  picture: string
  /** Field that holds a record's name. */
  nameField: string
  line: (r: Row) => string
  cardIcon: (r: Row) => string
  /** Icon of a record's marker, a file in the folder of the map icons. */
  marker: (r: Row) => string
  /** Menus of the filter bar, in their order. */
  menus: FilterMenu[]
  /** For each filter field that the layer uses, except the region: its name in the request to the server. */
  serverFields: Partial<Record<Field, string>>
  /** Server columns for the two sort orders, by time and by region. */
  sort: Record<string, string>
  detail: (r: Row) => [route: Route, query: QueryInput]
}

const locationLine = (field: string) => (r: Row) => `地理位置：${r[field] ?? ''}`
const picture = (name: string) => () => name
/** Returns the icon of a hazard kind. An unknown kind gets the icon of a landslide. */
const kindPicture = (name: unknown) =>
  (kindFacts.find((kind) => kind.name === name) ?? kindFacts[0]!).icon.replace(/^.*\//, '')

export const layers: Record<LayerType, Layer> = {
  1: {
    kind: 1,
    label: '隐患点',
    picture: 'dt_zaihaidian.png',
    nameField: 'DISASTERNAME',
    line: locationLine('LOCATION'),
    cardIcon: (r) => kindPicture(r.DISASTERTYPE),
    marker: (r) => `disaster/${hazardMarkerIcon(r.DISASTERTYPE) ?? 'collapse16_2.png'}`,
    menus: [menus.type, menus.disaster, menus.danger, menus.sort],
    serverFields: { name: 'txt_Key', type: 'DISASTERTYPE', disaster: 'DISASTERLEVEL', danger: 'DANGERLEVEL' },
    sort: { OCCURTIME: 'SURVEYTIME', XZQH: 'COUNTY' },
    detail: ({ DISASTERNAME: name, UNIFIEDCODE, DISASTERTYPE: type }) => [
      'pages/application/qcqf/qcqfDetail',
      { name, UNIFIEDCODE, type },
    ],
  },
  2: {
    kind: 2,
    label: '灾险情',
    picture: 'dt_zaixianqing.png',
    nameField: 'DANGECASETITLE',
    line: locationLine('HAPPENPLACE'),
    cardIcon: (r) => kindPicture(r.DISASTRETYPE),
    marker: (r) => `disaster/${caseIcon(r.ISZAIQINGORXIANQING)}`,
    menus: [menus.type, menus.alarm, menus.sort],
    serverFields: { name: 'keyword', type: 'DISASTRETYPE', alarm: 'ALARMLEVEL' },
    sort: { OCCURTIME: 'OCCURTIME', XZQH: 'XZQH' },
    detail: ({ DANGECASETITLE: title, UNIFIEDCODE, GUID, DISASTERCODE }) => [
      'pages/application/disasterreport/disasterdetail',
      // Reports from older clients have no `UNIFIEDCODE`. Their key is the `GUID`.
      { title, UNIFIEDCODE: UNIFIEDCODE || GUID, DISASTERCODE },
    ],
  },
  3: {
    kind: 3,
    label: '气象预警',
    picture: 'dt_qixiang.png',
    nameField: 'NAME',
    line: (r) => `站点级别：${Number(r.FORACASTLEVEL) === 4 ? '国家级' : '区域级'}`,
    cardIcon: picture('dt_qixiang.png'),
    marker: picture('weatherwarning/precipitation-station2_2.png'),
    menus: [menus.station, menus.sort],
    serverFields: { name: 'STATIONMH', station: 'LEVEL' },
    sort: { OCCURTIME: 'CREATETIME', XZQH: 'CODE' },
    detail: ({ ID: STATIONID, NAME }) => ['pages/mapview/jcwaring/qxyjdetail', { STATIONID, NAME }],
  },
  4: {
    kind: 4,
    label: '监测预警',
    picture: 'dt_jiance.png',
    nameField: 'MONITORPOINTNAME',
    line: locationLine('LOCATION'),
    cardIcon: picture('dt_jiance.png'),
    marker: picture('monitoring/Monitoring-point_2.png'),
    menus: [menus.sort],
    serverFields: { name: 'MONITORPOINTNAME' },
    sort: { OCCURTIME: 'MODIFYTIME', XZQH: 'MONITORCOUNTYCODE' },
    detail: ({ MONITORPOINTCODE: id, MONITORPOINTNAME: name }) => ['pages/mapview/jcwaring/jcdDetail', { id, name }],
  },
}

export const findSortColumn = (layer: Layer, filter: LayerFilter): string => layer.sort[filter.sort] ?? ''

export function toServerQuery(layer: Layer, filter: LayerFilter): Row {
  const sent = { ...layer.serverFields, province: 'PROVINCE', city: 'CITY', county: 'COUNTY' }
  const value = (field: string) => {
    const chosen = filter[field as Field]
    // The server expects the alarm level as a number, and all other codes as text.
    return field === 'alarm' && chosen ? Number(chosen) : chosen
  }
  return Object.fromEntries(Object.entries(sent).map(([field, name]) => [name, value(field)]))
}

export const positionOfRecord = (r: Row | undefined) => readNonZeroPosition(r?.LONGITUDE, r?.LATITUDE)
