/* Responses for maps and monitoring pages: lists, searches around a position, tracks, rain stations, and the monitoring
   platform with its devices. */
import { timeFromNow } from '../clock'
import { filterRows, parseFilter, sortRows } from '../listing'
import { withNumericPosition } from '../positions'
import { hazardPage, hazardRefusal, hazardResult, requireHazardUser, saveRefusal, saveResult } from '../reply'
import { createDailyRain, endOfDay, createStationRain, seedMonitoring, createSensorReadings } from '../seed/monitoring'
import { hazardCounties } from '../seed/places'
import { settings } from '../settings'
import type { Rec } from '../store'
import type { Answer, Call, Family } from '../types'
import { findDivision, findDivisionsBelow } from './regions'

/** Rows within a circle whose radius is in degrees, or all rows if there is no circle. */
function inside(rows: Rec[], { radius, x, y }: Rec): Rec[] {
  // A radius that is missing, empty or 0 means no circle.
  if (!radius) return rows
  return rows.filter((row) => {
    const { LONGITUDE, LATITUDE } = withNumericPosition(row)
    // Rows without a usable position drop out as soon as a circle is given. The distance is
    // measured in plain degrees, with the edge included: for a centre of 103.62, 31.06, a row at
    // 103.65, 31.10 is hypot(0.03, 0.04) = 0.05 away, so a radius of 0.1 keeps it.
    return LONGITUDE && LATITUDE && Math.hypot(LONGITUDE - Number(x), LATITUDE - Number(y)) <= Number(radius)
  })
}

/** The columns to sort by, for sort keys that are not the name of a column. */
const sortColumns: Record<string, string> = { SURVEYTIME: 'FILLTABLEDATE' }
/**
 * The order is descending for every key. `SURVEYTIME` sorts by `FILLTABLEDATE`, and a key that is
 * not in the map is used as the column name.
 */
const sorted = (rows: Rec[], column: string) => sortRows(rows, sortColumns[column] ?? column, 'desc')

/**
 * The envelope reports `resultcode` 1 even when nothing was found; callers recognise that case by
 * a null `resultdata`.
 */
const platform = (resultdata: unknown): Answer => ({ json: { resultcode: 1, message: '', resultdata } })

const monitoring: Family = (server) => {
  const { store } = server
  server.seed(seedMonitoring)

  // ---- lists of the records on a map
  server.on('POST', '/api/TBL_HAZARDBASICINFOApi/PostPageListJson', (c) => {
    // The result is ignored here, so a caller without a session is stopped only if this call
    // throws. It therefore has to come before any data is returned.
    requireHazardUser(c)
    const { pagination = {}, queryJson, condition } = c.body as Rec
    // The circle comes from `condition` and the column filters from `queryJson`. Both apply before
    // paging, so the page is cut from the matching rows only.
    const found = filterRows(inside(store.rows('HAZARDBASICINFO'), parseFilter(condition)), parseFilter(queryJson))
    return hazardResult(hazardPage(sorted(found, pagination.sidx ?? ''), pagination.page, pagination.rows))
  })

  const pageOf = (table: string) => (c: Call) => {
    requireHazardUser(c)
    // In these lists the circle travels inside `queryJson`. Its three values are taken out first,
    // because `filterRows` would otherwise receive them as filters on columns.
    const { radius, x, y, ...query } = parseFilter(c.query('queryJson'))
    const found = filterRows(inside(store.rows(table), { radius, x, y }), query)
    return hazardResult(hazardPage(sorted(found, c.query('sidx')), c.query('page'), c.query('rows')))
  }
  const lists: Record<string, string> = {
    '/api/TBL_HAZARDBASICINFOApi': 'HAZARDBASICINFO',
    '/api/TBL_YJZH_DANGECASEINFOApi': 'YJZH_DANGECASEINFO',
    '/api/WeatherManage/TBL_QXYB_WEATHERSTATION': 'QXYB_WEATHERSTATION',
    '/api/TBL_JC_MONITORPOINTINFO': 'JC_MONITORPOINTINFO',
  }
  for (const [address, table] of Object.entries(lists)) {
    // Hazard points already have the paged POST route above, so this loop gives them just the
    // unpaged list.
    if (table !== 'HAZARDBASICINFO') server.on('GET', `${address}/GetPageListJson`, pageOf(table))
    server.on('GET', `${address}/GetListJson`, (c) => {
      requireHazardUser(c)
      return hazardResult(filterRows(store.rows(table), parseFilter(c.query('queryJson'))))
    })
  }
  for (const [operation, table] of [
    ['GetJydwDataByCircle', 'RESCUETEAM'],
    ['GetZjkDataByCircle', 'EXPERT'],
    ['GetJywzDataByCircle', 'SUPPLY'],
  ])
    server.on('GET', `/api/TBL_YJZH_DANGECASEINFOApi/${operation}`, pageOf(table))

  // ---- administrative divisions
  server.on('GET', '/api/AdministrativeApi/GetAreaListJsonWithAuth/:parent', (c) => {
    // Removing pairs of zeros from the end turns a code into the prefix that its parts share:
    // 510000 becomes 51, 510100 becomes 5101, and 510181 stays whole.
    const ownCode = requireHazardUser(c).hazard.code.replace(/(00)+$/, '')
    // A parent made up of zeros, such as 000000, means the top level.
    const parent = /^0*$/.test(c.param.parent) ? '0' : c.param.parent
    // Return the user's own area, the areas that contain it, and the areas within it.
    const visibleAreas = findDivisionsBelow(parent).filter(({ code }) => {
      const short = code.replace(/(00){1,2}$/, '')
      // The first test finds areas within the user's own, the second finds areas that contain it.
      // For a user of 510181, the province 510000 shortens to 51 and passes the second test, while
      // the neighbour 510182 passes neither.
      return short.startsWith(ownCode) || ownCode.startsWith(short)
    })
    return hazardResult(visibleAreas.map(({ code, name }) => ({ F_AreaCode: code, F_AreaName: name })))
  })
  server.on('GET', '/api/AdministrativeApi/GetAreaGeometry/:code', (c) => {
    requireHazardUser(c)
    const { code } = c.param
    // An outline stored with an account of exactly this code takes precedence over a drawn one.
    const outline = server.accounts.find((a) => a.hazard?.code === code)?.hazard?.wkt
    if (outline) return hazardResult(outline)
    const place = hazardCounties.find((p) => p.code === code)
    if (!place || !findDivision(code)) return hazardRefusal('没有该行政区划的边界')
    const ring = (longitude: number, latitude: number, size: number) =>
      Array.from({ length: 13 }, (_, n) => {
        // Twelve steps of 30 degrees go round the centre. The thirteenth point has n % 12 = 0 and
        // repeats the first, because a polygon ring in WKT must be closed.
        const turn = ((n % 12) * Math.PI) / 6
        // The distance varies between 0.8 and 1.2 times `size`, so the outline is uneven but the
        // same on each call.
        const reach = size * (1 + 0.2 * Math.sin(n % 12))
        return `${(longitude + reach * Math.cos(turn)).toFixed(4)} ${(latitude + reach * Math.sin(turn)).toFixed(4)}`
      }).join(',')
    // This county has a second, separate area, so its outline has two parts.
    const { longitude, latitude } = place
    // The two parts cannot touch: they reach at most 0.24 and 0.072 degrees from their centres,
    // which are 0.5 degrees apart.
    return hazardResult(
      code === '510182'
        ? `MULTIPOLYGON(((${ring(longitude, latitude, 0.2)})),((${ring(longitude + 0.4, latitude + 0.3, 0.06)})))`
        : `POLYGON((${ring(longitude, latitude, 0.25)}))`,
    )
  })

  // ---- tracks: only lists, because backend/families/hazard.ts saves tracks like all other records
  server.on('GET', '/api/TBL_TRACKRECORDApi/GetPageListJson', (c) => {
    requireHazardUser(c)
    const found = filterRows(store.rows('TRACKRECORD'), parseFilter(c.query('queryJson')))
    // Both the column and the direction come from the request here, unlike the lists above, which
    // sort in descending order.
    const newest = sortRows(found, c.query('pagination.sidx'), c.query('pagination.sord'))
    return hazardResult(hazardPage(newest, c.query('pagination.page'), c.query('pagination.rows')))
  })

  // ---- rain stations
  const rain = '/api/TBL_QXYB_WEATHERSTATION_YJApi'
  // The rain routes rely on this helper for the session check as well as for the station, so a
  // route that skips it would answer without a session.
  const stationOf = (c: Call, id: unknown) => {
    requireHazardUser(c)
    return store.find('QXYB_WEATHERSTATION', 'ID', id)
  }
  server.on('GET', `${rain}/GetLastDataCount`, (c) => {
    const station = stationOf(c, c.query('keyvalue'))
    return hazardResult(station ? createStationRain(station).slice(-12) : [])
  })
  server.on('GET', `${rain}/GetLatestCollectionTime`, (c) => {
    const station = stationOf(c, c.query('keyValue'))
    const latest = station && createStationRain(station).at(-1)
    // An unknown station and a station without readings get the same refusal. The dashes of the
    // date become slashes, as in 2024/07/12.
    return latest ? hazardResult(latest.COLLECTIONTIME.replaceAll('-', '/')) : hazardRefusal('没有数据')
  })
  server.on('GET', `${rain}/GetRecordListJson`, (c) => {
    const { ID, STARTTIME, ENDTIME } = parseFilter(c.query('queryJson'))
    const station = stationOf(c, ID)
    return hazardResult(station ? createStationRain(station, STARTTIME, ENDTIME) : [])
  })

  // ---- monitoring points
  const pointOf = (code: string) => store.find('JC_MONITORPOINTINFO', 'MONITORPOINTCODE', code)
  server.on('GET', '/api/V3.0/Server/GetMonitorPointDetailInfo', (c) => {
    requireHazardUser(c)
    return platform(pointOf(c.query('monitorPointCode')) ?? null)
  })
  server.on('POST', '/api/TBL_JC_MONITORPOINTINFO/SaveForm', (c) => {
    requireHazardUser(c)
    const old = pointOf(c.query('keyValue'))
    if (!old || typeof c.body !== 'object') return saveRefusal('监测点不存在')
    // The stored code is written after the body's fields, so a request cannot move the record to
    // another code. Fields that the body leaves out keep their values.
    Object.assign(old, c.body, { MONITORPOINTCODE: old.MONITORPOINTCODE, MODIFYTIME: timeFromNow() })
    return saveResult(old.MONITORPOINTCODE)
  })

  // ---- monitoring platform
  const devices = (query: Rec) =>
    store
      .rows('DEVICE')
      .filter((d) => !query.MonitorPointName || d.MonitorPointName === query.MonitorPointName)
      .sort((a, b) => b.STATUS - a.STATUS)
  // `devices` filters by point name if one is given and puts the highest `STATUS` first. The
  // filter makes a new array, so sorting it leaves the stored order alone. This route sends the
  // bare page, while the next one wraps the same page in the platform envelope.
  server.on('POST', '/api/V3.0/Management_Device/GetListByRtu', (c) => {
    requireHazardUser(c)
    return { json: hazardPage(devices(c.body), c.body.PageIndex, c.body.PageSize) }
  })
  server.on('POST', '/api/V3.0/Management_Device/GetDevicePageList', (c) => {
    requireHazardUser(c)
    return platform(hazardPage(devices(c.body), c.body.PageIndex, c.body.PageSize))
  })
  server.on('GET', '/api/V3.0/Management_Device/GetRtuInfo', (c) => {
    requireHazardUser(c)
    return platform(store.find('DEVICE', 'GUID', c.query('rtuGuid')) ?? null)
  })
  server.on('GET', '/api/V3.0/Server/GetDeviceListByRtu', (c) => {
    requireHazardUser(c)
    // `virtualkey` holds the `GUID` of a device, which its sensors store in `device`.
    return platform(store.rows('SENSOR').filter((s) => s.device === c.query('virtualkey')))
  })
  server.on('POST', '/api/V3.0/Management_Warning/GetMonitorWaringResultForManagement', (c) => {
    requireHazardUser(c)
    const { MonitorPointCode, DeviceCode, PageIndex, PageSize } = c.body as Rec
    const found = store
      .rows('WARNING')
      .filter((w) => w.MonitorPointCode === MonitorPointCode || w.DeviceCode === DeviceCode)
      .sort((a, b) => b.WarningTime.localeCompare(a.WarningTime))
    return platform(hazardPage(found, PageIndex, PageSize))
  })

  // Registers one route for readings. The session, the app key, the sensor and the time range are
  // checked here, so `read` gets a sensor that exists and two nonzero numbers.
  const flow = (operation: string, read: (sensor: Rec, start: number, end: number) => Rec[]) =>
    server.on('GET', `/api/V3.0/FlowData/${operation}`, (c) => {
      requireHazardUser(c)
      if (c.header('appkey') !== settings.flowDataKey) return { status: 403, json: { message: 'appkey无效' } }
      const sensor = store.find('SENSOR', 'DeviceCode', c.query('deviceCode'))
      const [start, end] = [Number(c.query('start')), Number(c.query('end'))]
      // A missing or unreadable time becomes 0 or NaN. Both count as false, so the answer is null
      // data and not an error.
      if (!sensor || !start || !end) return platform(null)
      return platform({ DataList: read(sensor, start, endOfDay(end)) })
    })
  // `createDailyRain` takes the code of a sensor, so it needs this wrapper; `createSensorReadings`
  // takes the whole row and fits as it is.
  flow('GetRainData', (sensor, start, end) => createDailyRain(sensor.DeviceCode, start, end))
  flow('GetRealTimeData', createSensorReadings)
  flow('GetDeviceData', createSensorReadings)
}

export default monitoring
