/* The layers of the hazard map. Each layer shows one type of record, with its own requests, filters and rows. */
import {
  DISASTER_LEVELS,
  HAZARD_TYPES,
  WARN_LEVELS,
  caseIcon,
  disasterLevelName,
  hazardListIcon,
  hazardMarkerIcon,
  warnLevelColour,
  warnLevelName,
  type MapOption,
} from '@/core/mapSymbols'
import type { RouteWithAnyQuery, QueryInput, Row } from '@/platform/types'
import type { Extent4 } from '../editor/levels'
import type { RowLook } from '../list/MapRow.vue'
import type { ListFilter } from '../list/SelectRow.vue'

export const PAGE_SIZE = 30
export type FilterValues = Record<string, string>
export const INITIAL_FILTERS: FilterValues = {
  IDOrName: '',
  HazardType: '',
  DISASTER: '',
  DANGER: '',
  warnLevel: '',
  SORD: 'OCCURTIME',
  province: '',
  city: '',
  county: '',
  town: '',
  THREATENPEOPLEBEGINSelected: '',
  THREATENPEOPLEENDSelected: '',
  level: '',
  timeStartSelected: '',
}

export interface RequestSpec {
  path: string
  /** A string is sent as JSON, an object as form fields. */
  body: Row | string
}

export interface MapLayer {
  label: string
  icon: string
  /** Filters in the header of the bottom sheet. */
  selects: ListFilter[]
  /** Filters in the drawer. */
  filters: ListFilter[]
  /** Requests one page of the list. Weather warnings have none, because `createWeatherWarningLoader` loads them. */
  list?: (filterValues: FilterValues, page: number) => RequestSpec
  /**
   * Only for a layer that shows the number of records in each region while the map is zoomed out. `storageKey` is the
   * key under which these numbers are stored. `areaRequest` requests the records of the visible area.
   */
  counts?: {
    storageKey: string
    countsRequest: (filterValues: FilterValues) => RequestSpec
    areaRequest: (filterValues: FilterValues, extent: Extent4) => RequestSpec
  }
  /** Sorts the records of the visible area and applies the filters that the server ignores in this request. */
  filterAndSort?: (rows: Row[], filterValues: FilterValues) => Row[]
  /** Names of the fields that hold a row's position, key and title. */
  fields: { longitude: string; latitude: string; key: string; name: string }
  look: (row: Row) => RowLook
  markerIcon: (row: Row) => string
  /** Returns the page that shows the details of a record. */
  detail?: (row: Row) => { route: RouteWithAnyQuery; query: QueryInput }
}

const listRequest = (page: number, sidx: string, query: Row): Row => ({
  page,
  queryJson: JSON.stringify(query),
  records: 0,
  rows: PAGE_SIZE,
  sidx,
  sord: 'desc',
  total: 0,
})
const types: MapOption[] = [{ name: '全部', value: '全部' }, ...HAZARD_TYPES]
const hazardType: ListFilter = { title: '灾害点类型', field: 'HazardType', options: types }
const disaster: ListFilter = { title: '灾情等级', field: 'DISASTER', options: DISASTER_LEVELS }
const danger: ListFilter = { title: '险情等级', field: 'DANGER', options: DISASTER_LEVELS }
const sort: ListFilter = {
  title: '排序',
  field: 'SORD',
  options: [
    { name: '时间', value: 'OCCURTIME' },
    { name: '行政区划', value: 'XZQH' },
  ],
}
const ICONS = '../../img/map-icons/'

// ---- hazard points

const pointFilter = (s: FilterValues) => ({
  txt_Key: s.IDOrName,
  DISASTERTYPE: s.HazardType,
  DISASTERLEVEL: s.DISASTER,
  DANGERLEVEL: s.DANGER,
  PROVINCE: s.province,
  CITY: s.city,
  COUNTY: s.county,
})
const POINTS = '/api/TBL_HAZARDBASICINFOApi'

/**
 * Whether the number of people that a hazard point threatens is between `from` and `to`. `true` also for a point
 * without such a number.
 */
export function isPeopleCountInRange({ THREATENPEOPLE }: Row, from = '', to = ''): boolean {
  const people = parseFloat(String(THREATENPEOPLE))
  return !(people < Number(from || 0)) && !(people > Number(to || Infinity))
}

/**
 * Filters hazard points, and sorts them in the same order as the list from the server: by date with the newest first,
 * or by county.
 */
function siftPoints(rows: Row[], s: FilterValues): Row[] {
  const sortValue = (row: Row) => String((s.SORD === 'XZQH' ? row.COUNTY : (row.SURVEYTIME ?? row.FILLTABLEDATE)) ?? '')
  return rows
    .filter((row) => isPeopleCountInRange(row, s.THREATENPEOPLEBEGINSelected, s.THREATENPEOPLEENDSelected))
    .filter(({ TOWN }) => !s.town || !TOWN || TOWN === s.town)
    .sort((a, b) => (sortValue(a) < sortValue(b) ? 1 : sortValue(a) > sortValue(b) ? -1 : 0))
}

const points: MapLayer = {
  label: '隐患点',
  icon: '/static/img/dt_zaihaidian.png',
  selects: [hazardType, disaster, sort],
  filters: [hazardType, disaster, danger],
  list: (s, page) => ({
    path: `${POINTS}/GetPageListJsonNew`,
    body: listRequest(page, s.SORD === 'XZQH' ? 'COUNTY' : 'SURVEYTIME', {
      ...pointFilter(s),
      TOWN: s.town,
      THREATENPEOPLEBEGIN: s.THREATENPEOPLEBEGINSelected,
      THREATENPEOPLEEND: s.THREATENPEOPLEENDSelected,
    }),
  }),
  counts: {
    storageKey: '隐患点cluster',
    countsRequest: (s) => ({
      path: `${POINTS}/GetAreaClusterDataInfoForQuery`,
      body: { queryJson: JSON.stringify(pointFilter(s)) },
    }),
    areaRequest: (s, extent) => ({
      path: `${POINTS}/GetMapData`,
      body: { extent, queryJson: JSON.stringify(pointFilter(s)) },
    }),
  },
  filterAndSort: siftPoints,
  fields: { longitude: 'LONGITUDE', latitude: 'LATITUDE', key: 'UNIFIEDCODE', name: 'DISASTERNAME' },
  look: (r) => ({ icon: hazardListIcon(r.DISASTERTYPE), title: r.DISASTERNAME, lines: [['地理位置：', r.LOCATION]] }),
  markerIcon: (r) => `${ICONS}disaster/${hazardMarkerIcon(r.DISASTERTYPE) ?? 'collapse16_2.png'}`,
  detail: (r) => ({
    route: 'pages/application/qcqf/qcqfDetail',
    query: { name: r.DISASTERNAME, UNIFIEDCODE: r.UNIFIEDCODE, type: r.DISASTERTYPE },
  }),
}

// ---- disasters and dangers

const cases: MapLayer = {
  label: '灾险情',
  icon: '/static/img/dt_zaixianqing.png',
  selects: [hazardType, danger, sort],
  filters: [hazardType, danger],
  list: (s, page) => ({
    path: '/api/TBL_YJZH_DANGECASEINFOApi/GetPageListJson',
    body: listRequest(page, s.SORD === 'XZQH' ? 'COUNTY' : 'OCCURTIME', {
      keyword: s.IDOrName,
      DISASTRETYPE: s.HazardType,
      ALARMLEVEL: s.DANGER,
      PROVINCE: s.province,
      CITY: s.city,
      COUNTY: s.county,
    }),
  }),
  fields: { longitude: 'LONGITUDE', latitude: 'LATITUDE', key: 'GUID', name: 'DANGECASETITLE' },
  look: (r) => ({
    icon: hazardListIcon(r.DISASTRETYPE),
    title: r.DANGECASETITLE,
    lines: [['地理位置：', r.HAPPENPLACE]],
  }),
  markerIcon: (r) => `${ICONS}disaster/${caseIcon(r.ISZAIQINGORXIANQING)}`,
  detail: (r) => ({
    route: 'pages/application/disasterreport/disasterdetail',
    query: { title: r.DANGECASETITLE, UNIFIEDCODE: r.GUID, DISASTERCODE: r.DISASTERCODE },
  }),
}

// ---- weather warnings

const warnings: MapLayer = {
  label: '气象预警',
  icon: '/static/img/dt_qixiang.png',
  selects: [],
  filters: [{ title: '预警等级', field: 'level', options: WARN_LEVELS, optional: true }],
  fields: { longitude: 'LONGITUDE', latitude: 'LATITUDE', key: 'GUID', name: 'DISATERBODY' },
  look: (r) => ({
    icon: '/static/img/dt_qixiang.png',
    title: r.DISTINCTNAME ?? r.DISATERBODY,
    lines: [
      ['预警等级：', warnLevelName(r.LEVEL)],
      ['预警消息：', r.MESSAGE],
    ],
  }),
  markerIcon: () => '',
}

// ---- monitoring points

const MONITORS = '/api/V3.0/Management_MonitorPoint/GetMonitorPointPageList'
const monitorQuery = (s: FilterValues) => ({
  AreaCode: s.county || s.city || s.province || '',
  MonitorPointName: s.IDOrName,
  MonitorType: s.HazardType,
  WarnLevel: s.warnLevel,
})

const monitors: MapLayer = {
  label: '监测预警',
  icon: '/static/img/dt_jiance.png',
  selects: [
    { ...hazardType, title: '隐患点类型' },
    {
      title: '预警等级',
      field: 'warnLevel',
      options: [...WARN_LEVELS, { name: '无预警', value: '0' }, { name: '全部', value: '' }],
    },
  ],
  filters: [],
  list: (s, page) => ({
    path: MONITORS,
    body: JSON.stringify({ ...monitorQuery(s), PageIndex: page, PageSize: PAGE_SIZE }),
  }),
  counts: {
    storageKey: '监测点cluster',
    countsRequest: (s) => ({
      path: '/api/Tbl_jc_monitorpointinfo/GetAreaClusterDataInfoForQuery',
      body: {
        queryJson: JSON.stringify({
          MONITORPOINTNAME: s.IDOrName,
          PROVINCE: s.province,
          CITY: s.city,
          COUNTY: s.county,
          WarnLevel: s.warnLevel,
        }),
      },
    }),
    areaRequest: (s, extent) => ({
      path: MONITORS,
      body: JSON.stringify({ ...monitorQuery(s), PageIndex: 1, PageSize: 10000, extent }),
    }),
  },
  fields: { longitude: 'Longitude', latitude: 'Latitude', key: 'MonitorPointCode', name: 'MonitorPointName' },
  look: (r) => ({
    badge: warnLevelName(r.WarnLevel),
    tint: warnLevelColour(r.WarnLevel),
    level: true,
    icon: '/static/img/dt_jiance.png',
    title: r.MonitorPointName,
    lines: [['地理位置：', r.Location]],
  }),
  markerIcon: () => `${ICONS}monitoring/Monitoring-point_2.png`,
  detail: (r) => ({
    route: 'pages/mapview/jcwaring/jcdDetail',
    query: { id: r.MonitorPointCode, name: r.MonitorPointName },
  }),
}

/** Numbers of the layers. The app passes the number of the first layer when it opens the map. */
export const HAZARD_POINTS_LAYER = 1
export const DISASTERS_LAYER = 2
export const WEATHER_WARNINGS_LAYER = 3
export const MONITORING_POINTS_LAYER = 4
export const mapLayers = {
  [HAZARD_POINTS_LAYER]: points,
  [DISASTERS_LAYER]: cases,
  [WEATHER_WARNINGS_LAYER]: warnings,
  [MONITORING_POINTS_LAYER]: monitors,
}
export type LayerNumber = keyof typeof mapLayers

// ---- surroundings of a disaster or danger

export interface SurroundingsCategory {
  label: string
  path: string
  /** Whether the server returns the whole list in one response, not page by page. */
  isComplete?: boolean
  name: string
  lines: (row: Row) => RowLook['lines']
  icon: string
}
const byCircle = (
  label: string,
  path: string,
  name: string,
  icon: string,
  lines: SurroundingsCategory['lines'],
): SurroundingsCategory => ({
  label,
  path: `/api/TBL_YJBZ_${path}ByCircle`,
  name,
  icon: `${ICONS}disaster/${icon}.png`,
  lines,
})
export const surroundingsCategories: Record<number, SurroundingsCategory> = {
  1: {
    ...byCircle('隐患点', '', 'DISASTERNAME', 'fw_zh1', (r) => [
      ['灾害等级：', disasterLevelName(r.DISASTERLEVEL)],
      ['险情等级：', disasterLevelName(r.DANGERLEVEL)],
      ['威胁人口(人)：', r.THREATENPEOPLE],
      ['威胁财产(万元)：', r.THREATENASSETS],
    ]),
    path: `${POINTS}/GetMapDataList`,
    isComplete: true,
  },
  2: byCircle('救援队伍', 'RESCUETEAMApi/GetRescueTeamData', 'JYDWMC', 'fw_jy1', (r) => [
    ['负责人：', `${r.FZR ?? ''}\u00a0${r.FZRDH ?? ''}`],
    ['存放地址：', r.ADDRESS],
  ]),
  3: byCircle('专家库', 'EXPERTApi/GetExpertData', 'EXPERTNAME', 'fw_zj1', (r) => [
    ['联系电话：', r.MOBILE],
    ['工作单位：', r.ORGANIZENAME],
  ]),
  4: byCircle('应急物资', 'EMERGENCYSUPPLIESApi/GetMaterialData', 'WZMC', 'fw_wz1', (r) => [
    ['物资数量：', r.WZSL],
    ['存放地址：', r.CFDZ],
  ]),
}
export const SURROUNDINGS_RADII_KM = [100, 50, 10]

/**
 * Builds the request for records near the position `at`. `radius` is in kilometres; the server converts it to degrees,
 * with 100 km for one degree.
 */
export function createSurroundingsRequest(
  kind: SurroundingsCategory,
  radius: number,
  at: [number, number],
  page: number,
): RequestSpec {
  const [x, y] = at
  if (kind.isComplete) {
    const condition = encodeURIComponent(JSON.stringify({ radius, x, y }))
    return { path: `${kind.path}?queryJson=&condition=${condition}`, body: { extent: [-180, -90, 180, 90] } }
  }
  return { path: kind.path, body: listRequest(page, 'GUID', { RADIUS: radius, X: x, Y: y }) }
}
