/* Responses for the local web page of the hazard map: positions as numbers, counts per region, searches in the visible
   area or in a circle, and weather forecasts. */
import { HOUR_MS, timeFromNow } from '../clock'
import { filterRows, parseFilter, sortRows } from '../listing'
import { withNumericPosition } from '../positions'
import { hazardPage, hazardRefusal, hazardResult, requireHazardUser, saveResult } from '../reply'
import { demoUsers } from '../seed/accounts'
import { fixedRandom } from '../seed/monitoring'
import { hazardCounties } from '../seed/places'
import type { Rec } from '../store'
import type { Answer, Call, Family } from '../types'
import { findDivision } from './regions'

/**
 * Converts the danger levels of a filter to the stored values. "E" means every level. Old reports store the level as a
 * letter and new reports as a digit, so the filter has to match both.
 */
function levels({
  DISASTERLEVEL,
  DANGERLEVEL,
  SELECTQUERYCONTENT,
  ALARMLEVEL = SELECTQUERYCONTENT,
  ...query
}: Rec): Rec {
  // Turns "E" into an empty value and passes other levels on unchanged.
  const levelOrAll = (level: unknown) => (level === 'E' ? '' : level)
  // The digit is the place of the letter in "DCBA", counted from 1: "D" becomes "D,1" and "A"
  // becomes "A,4". "E" is not in that row of letters and is replaced below. Without a level the
  // value stays undefined.
  const letterAndDigit = ALARMLEVEL && `${ALARMLEVEL},${'DCBA'.indexOf(ALARMLEVEL) + 1}`
  return {
    ...query,
    DISASTERLEVEL: levelOrAll(DISASTERLEVEL),
    DANGERLEVEL: levelOrAll(DANGERLEVEL),
    ALARMLEVEL: ALARMLEVEL === 'E' ? '' : letterAndDigit,
  }
}
/**
 * The filter may come in the body or in the URL, and the body goes first. Levels are converted
 * before the rows are filtered.
 */
const find = (rows: Rec[], c: Call) => filterRows(rows, levels(parseFilter(c.body?.queryJson || c.query('queryJson'))))

/**
 * Column names from the page that differ from the stored ones. Other names are used as they are.
 */
const SORT: Record<string, string> = { SURVEYTIME: 'FILLTABLEDATE' }
function pageOf(c: Call, rows: Rec[]): Answer {
  const found = sortRows(rows, SORT[c.query('sidx')] ?? c.query('sidx'), c.query('sord') || 'desc')
  return hazardResult(hazardPage(found.map(withNumericPosition), c.query('page'), c.query('rows')))
}

type Extent = [west: number, south: number, east: number, north: number]
/**
 * The borders belong to the area, so a point exactly on an edge is kept. Without an extent, all
 * rows are returned.
 */
const within = (rows: Rec[], extent?: Extent) =>
  extent
    ? rows.filter(
        ({ LONGITUDE: x, LATITUDE: y }) => x >= extent[0] && x <= extent[2] && y >= extent[1] && y <= extent[3],
      )
    : rows
const extentOf = (c: Call) => c.body.extent?.map(Number) as Extent | undefined

/**
 * Returns one bubble per region, with the number of points in the region that have a position. The bubble is at the
 * median of these positions, because a single wrong position hardly changes the median.
 */
function bubbles(rows: Rec[], column: string) {
  const groups = new Map<string, Rec[]>()
  for (const row of rows.map(withNumericPosition)) {
    // A missing or zero coordinate counts as no position. Such a row is left out of the count as
    // well.
    if (!row.LONGITUDE || !row.LATITUDE) continue
    groups.set(row[column], [...(groups.get(row[column]) ?? []), row])
  }
  return Array.from(groups.values(), (group) => {
    // The numbers need the comparison function, because a plain sort would order them as text.
    // With 5 points the third value is taken, and with 4 points also the third, since 4 >> 1 is 2.
    // Each axis is sorted on its own, so the bubble need not lie on an actual point.
    const middle = (axis: string) => group.map((r) => r[axis]).sort((a, b) => a - b)[group.length >> 1]
    return { location: [middle('LONGITUDE'), middle('LATITUDE')], dataCount: group.length }
  })
}
const counts = (rows: Rec[]) =>
  saveResult({
    ProviceData: bubbles(rows, 'PROVINCE'),
    CityData: bubbles(rows, 'CITY'),
    CountryData: bubbles(rows, 'COUNTY'),
  })

/** Records around a position. `radius` is in kilometres; one kilometre is treated as 0.01 degrees. */
function around(rows: Rec[], radius: number, x: number, y: number): Rec[] {
  // The distance is measured in plain degrees: a radius of 5 gives a limit of 0.05. Rows without a
  // longitude are dropped first.
  return rows
    .map(withNumericPosition)
    .filter((r) => r.LONGITUDE && Math.hypot(r.LONGITUDE - x, r.LATITUDE - y) <= radius / 100)
}

// ---- weather forecast: each day every county has a warning

const COLOURS = ['255,0,0', '255,140,0', '255,220,0', '60,120,255']
/**
 * The level runs from 1 to 4: a random value of 0.6 gives 1 + floor(2.4) = 3. `fixedRandom` has to
 * return the same value for the same day and county, because the map file, the counts and the
 * lists each compute the forecast again.
 */
const forecastOf = (day: string) =>
  hazardCounties.map(({ code }) => ({ code, LEVEL: 1 + Math.floor(fixedRandom(day, code) * 4) }))
/**
 * Reverses the GUID that the forecast answer below builds, which the page sends back as
 * `resultId`.
 */
const dayOf = (resultId: string) => resultId.replace('forecast-', '')
/**
 * Ordered from level 1, the highest risk, to level 4. Read it with LEVEL - 1.
 */
const MESSAGE = ['发生地质灾害的风险很高', '发生地质灾害的风险高', '发生地质灾害的风险较高', '有一定的地质灾害风险']

const hazardMap: Family = (server) => {
  const { store } = server
  const points = () => store.rows('HAZARDBASICINFO')
  // Monitoring points take their disaster type from the hazard point with the same code. Warnings
  // depend on the place in the table: rows 0, 3, 6 and 9 get the levels 1, 4, 3 and 2, and the
  // rows between them get null.
  const monitors = () =>
    store.rows('JC_MONITORPOINTINFO').map((row, n) => ({
      ...withNumericPosition(row),
      DISASTERTYPE: store.find('HAZARDBASICINFO', 'UNIFIEDCODE', row.UNIFIEDCODE)?.DISASTERTYPE,
      WarnLevel: n % 3 ? null : String(1 + (n % 4)),
    }))
  // Registers a POST handler that checks the user before `answer` runs, so the answers passed to
  // it need no check of their own.
  const on = (path: string, answer: (c: Call) => Answer) =>
    server.on('POST', path, (c) => {
      requireHazardUser(c)
      return answer(c)
    })

  // Takes the place of the general table operation for POST calls, because the map needs numeric
  // positions and converted danger levels.
  on('/api/TBL_HAZARDBASICINFOApi/GetPageListJsonNew', (c) => pageOf(c, find(points(), c)))
  on('/api/TBL_YJZH_DANGECASEINFOApi/GetPageListJson', (c) => pageOf(c, find(store.rows('YJZH_DANGECASEINFO'), c)))
  on('/api/TBL_HAZARDBASICINFOApi/GetAreaClusterDataInfoForQuery', (c) => counts(find(points(), c)))
  on('/api/TBL_JC_MONITORPOINTINFO/GetAreaClusterDataInfoForQuery', (c) => counts(find(monitors(), c)))
  on('/api/TBL_HAZARDBASICINFOApi/GetMapData', (c) =>
    saveResult(within(find(points(), c).map(withNumericPosition), extentOf(c))),
  )
  on('/api/V3.0/Management_MonitorPoint/GetMonitorPointPageList', (c) => {
    const { AreaCode, MonitorPointName, MonitorType, WarnLevel, PageIndex, PageSize, extent } = c.body as Rec
    // The area code may name a province, a city or a county. Points without a warning have the
    // level null, which the page asks for as "0". An empty filter value, or the type "全部", sets no
    // limit.
    const found = within(monitors(), extent).filter(
      (r) =>
        (!AreaCode || [r.PROVINCE, r.CITY, r.COUNTY].includes(AreaCode)) &&
        r.MONITORPOINTNAME.includes(MonitorPointName) &&
        (!MonitorType || MonitorType === '全部' || r.DISASTERTYPE === MonitorType) &&
        (!WarnLevel || (r.WarnLevel ?? '0') === WarnLevel),
    )
    const rows = found.map((r) => ({
      MonitorPointName: r.MONITORPOINTNAME,
      MonitorPointCode: r.MONITORPOINTCODE,
      Location: r.LOCATION,
      Longitude: r.LONGITUDE,
      Latitude: r.LATITUDE,
      WarnLevel: r.WarnLevel,
    }))
    return { json: { resultcode: 1, message: '', resultdata: hazardPage(rows, PageIndex, PageSize) } }
  })

  // ---- records around a reported disaster
  on('/api/TBL_HAZARDBASICINFOApi/GetMapDataList', (c) => {
    // `x` is the longitude and `y` the latitude. This search uses names in small letters, while
    // the circle searches below use capitals.
    const { radius, x, y } = parseFilter(c.query('condition'))
    return saveResult(around(points(), radius, x, y))
  })
  for (const [address, table] of [
    ['RESCUETEAMApi/GetRescueTeamData', 'RESCUETEAM'],
    ['EXPERTApi/GetExpertData', 'EXPERT'],
    ['EMERGENCYSUPPLIESApi/GetMaterialData', 'SUPPLY'],
  ] as const)
    on(`/api/TBL_YJBZ_${address}ByCircle`, (c) => {
      const { RADIUS, X, Y } = parseFilter(c.query('queryJson'))
      return pageOf(c, around(store.rows(table), RADIUS, X, Y))
    })

  // ---- weather warnings
  server.on('GET', '/api/TBL_QXYB_RESULT/GetLatesResult2', (c) => {
    requireHazardUser(c)
    const day = c.query('recordtime') || timeFromNow().slice(0, 10)
    // There is no forecast for a future day.
    if (day > timeFromNow().slice(0, 10)) return hazardResult({})
    const table = COLOURS.map((value, levelValue) => ({ levelValue, selectedColor: { value } }))
    // The page continues with two values from this answer: `jsonPath` leads to the map file served
    // below, and `GUID` identifies the day in the later list requests. The colour table travels as
    // JSON text at the end of DESCRIPTION.
    return hazardResult({
      jsonPath: `Content/forecast/${day}.json`,
      dto: {
        GUID: `forecast-${day}`,
        ALARMTIME: `${day} 08:00:00`,
        DESCRIPTION: `四川省_24小时_${JSON.stringify(table)}`,
      },
    })
  })
  server.on('GET', '/Content/forecast/:file', (c) => {
    const day = c.param.file.replace('.json', '')
    const features = forecastOf(day).map(({ code, LEVEL }) => {
      const { longitude: x, latitude: y } = hazardCounties.find((p) => p.code === code)!
      // Draws a hexagon around the county's position, with one corner every 60 degrees. Corner 0
      // is repeated at the end because a GeoJSON ring has to close.
      const ring = [0, 1, 2, 3, 4, 5, 0].map((n) => [
        x + 0.22 * Math.cos((n * Math.PI) / 3),
        y + 0.2 * Math.sin((n * Math.PI) / 3),
      ])
      return {
        type: 'Feature',
        properties: { CPValue: `${LEVEL}.0` },
        geometry: { type: 'Polygon', coordinates: [ring] },
      }
    })
    return { json: { type: 'FeatureCollection', features } }
  })

  const regionRows = (day: string) =>
    forecastOf(day).map(({ code, LEVEL }) => ({
      GUID: `${day}-${code}`,
      DISTINCTNAME: findDivision(code)!.name,
      LEVEL,
      MESSAGE: MESSAGE[LEVEL - 1],
    }))
  const pointRows = (day: string) => {
    // A hazard point takes over the level of its county. Points in counties without a forecast are
    // filtered out first, which is why the later lookups can rely on a level.
    const levelOf = new Map(forecastOf(day).map(({ code, LEVEL }) => [code, LEVEL]))
    return points()
      .filter((p) => levelOf.has(p.COUNTY))
      .map((p) => ({
        ...withNumericPosition({ LONGITUDE: p.LONGITUDE, LATITUDE: p.LATITUDE }),
        GUID: `${day}-${p.UNIFIEDCODE}`,
        DISATERBODY: p.DISASTERNAME,
        Location: p.LOCATION,
        LEVEL: levelOf.get(p.COUNTY)!,
        MESSAGE: MESSAGE[levelOf.get(p.COUNTY)! - 1],
      }))
  }
  for (const [table, list, rows] of [
    ['ADMINISTRATIVERESULT', 'Administrative', regionRows],
    ['DISASTERRESULT', 'Disaster', pointRows],
  ] as const) {
    const found = (c: Call): Rec[] => {
      const { resultId = '', level } = parseFilter(c.query('queryJson'))
      // Without a `resultId` the list is empty. Without a level, the rows of all levels are
      // returned; a given level may be text or a number.
      return resultId ? rows(dayOf(resultId)).filter((r) => !level || String(r.LEVEL) === String(level)) : []
    }
    server.on('GET', `/api/TBL_QXYB_${table}/Get${list}ResultStaticByLevel`, (c) => {
      requireHazardUser(c)
      const all = found(c)
      // All four levels are present in the answer, with 0 for a level that has no rows.
      return hazardResult(Object.fromEntries([1, 2, 3, 4].map((n) => [n, all.filter((r) => r.LEVEL === n).length])))
    })
    on(`/api/TBL_QXYB_${table}/Get${list}ResultList`, (c) => pageOf(c, found(c)))
  }

  // ---- demo track: a walk recorded yesterday
  server.seed((fresh) => {
    // Seeding relies on this demo account: without it, reading `userId` below would fail.
    const surveyor = demoUsers.find(({ account }) => account === 'diaocha')!
    // Moves north by 0.004 degrees per step while the longitude swings by at most 0.01 to either
    // side. The 20 positions end at latitude 31.05 + 19 * 0.004 = 31.126.
    const at = (n: number) => ({ latitude: 31.05 + n * 0.004, longitude: 103.6 + Math.sin(n / 2) * 0.01 })
    fresh.rows('YJZH_TRACKRECORD').push({
      GUID: 'track000-0000-4000-8000-000000000001',
      STARTLOCATION: '成都市都江堰市人民路12号',
      ENDLOCATION: '成都市都江堰市人民路58号',
      STARTTIME: timeFromNow(-26 * HOUR_MS),
      ENDTIME: timeFromNow(-25 * HOUR_MS),
      TRAJECTORY: JSON.stringify(Array.from({ length: 20 }, (_, n) => at(n))),
      USERID: surveyor.userId,
      USERNAME: surveyor.name,
    })
  })
  // Refuses an unknown key, where the general table operation would answer with null.
  server.on('GET', '/api/TBL_YJZH_TRACKRECORDAPI/GetFormJson', (c) => {
    requireHazardUser(c)
    const track = store.find('YJZH_TRACKRECORD', 'GUID', c.query('keyValue'))
    return track ? hazardResult(track) : hazardRefusal('轨迹不存在')
  })
}

export default hazardMap
