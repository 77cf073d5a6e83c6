/*
 * Watched points: hazard points that local residents patrol and measure. backend/families/hazard.ts handles most of
 * their tables. This file handles the exceptions: records as JSON text, lower-case field names, and patrols that are
 * saved together with the widths of cracks.
 */
import { randomUUID } from 'node:crypto'
import { parseTime, timeFromNow } from '../clock'
import { parseFilter, sortRows } from '../listing'
import { hazardPage, hazardResult, requireHazardUser, saveRefusal, saveResult } from '../reply'
import { endOfDay, createSensorReadings } from '../seed/monitoring'
import { seedWatched } from '../seed/watched'
import type { Rec } from '../store'
import type { Call, Family } from '../types'

const filterOf = (c: Call) => parseFilter(c.body?.queryJson || c.query('queryJson'))
const lower = (row: Rec): Rec =>
  Object.fromEntries(Object.entries(row).map(([key, value]) => [key.toLowerCase(), value]))

const family: Family = (server) => {
  const { store } = server
  server.seed(seedWatched)

  /** Registers a handler for calls that only signed-in users of the hazard side may make. */
  const on = (method: 'GET' | 'POST', path: string, answer: (c: Call) => ReturnType<typeof hazardResult>) =>
    server.on(method, `/api/${path}`, (c) => {
      requireHazardUser(c)
      return answer(c)
    })
  const pageOf = (c: Call, rows: Rec[]) => hazardResult(hazardPage(rows, c.query('page'), c.query('rows')))

  // ---- watched points with their measuring places, and contact persons
  on('POST', 'TBL_QCQF_LAYOUTPOINTINFOApi/GetSJSBPageListJson', (c) => {
    const { DISASTERNAME = '', PEOPLE } = filterOf(c)
    const rows = store
      .rows('QCQF_WATCHED')
      .filter((row) => row.PEOPLE === PEOPLE)
      .flatMap(({ GUID, UNIFIEDCODE }) => {
        const point = store.find('HAZARDBASICINFO', 'UNIFIEDCODE', UNIFIEDCODE)
        return point?.DISASTERNAME.includes(DISASTERNAME) ? [{ ...point, GUID }] : []
      })
    return pageOf(c, rows)
  })
  on('GET', 'TBL_QCQF_LAYOUTPOINTINFOApi/GetListByUNIFIEDCODE', (c) =>
    hazardResult(store.rows('QCQF_LAYOUTPOINTINFO').filter((row) => row.UNIFIEDCODE === c.query('UNIFIEDCODE'))),
  )
  on('GET', 'TBL_YJZH_DANGECASEINFOApi/GetContactPerson', (c) => {
    const { UserName = '' } = filterOf(c)
    const { rows, records } = hazardPage(
      store.rows('CONTACTPERSON').filter((person) => person.UserName.includes(UserName)),
      c.query('page'),
      c.query('rows'),
    )
    return hazardResult({ rows, counts: records })
  })

  // ---- patrols of watched points, with the widths of cracks
  const patrol = 'TBL_QCQF_MONITORRECORDApi'
  const textOf = (record: unknown) => hazardResult(record ? JSON.stringify(record) : null)
  on('GET', `${patrol}/GetFormJson`, (c) => textOf(store.find('QCQF_MONITORRECORD', 'GUID', c.query('keyValue'))))
  on('GET', `${patrol}/GetRealtionFormJson`, (c) =>
    textOf(store.rows('QCQF_RELATION').filter((row) => row.UNIFIEDCODE === c.query('unifiedcode'))),
  )
  on('GET', `${patrol}/GetHistoryFormJson`, (c) =>
    textOf(store.rows('QCQF_VALUE').filter((row) => row.UNIFIEDCODE === filterOf(c).UNIFIEDCODE)),
  )
  on('GET', `${patrol}/GetValueFormList`, (c) => {
    const { STARTTIME = '', ENDTIME = '', relationguids } = filterOf(c)
    return hazardResult(
      store
        .rows('QCQF_VALUE')
        .filter((row) => row.MONITORGUID === relationguids)
        .filter(({ MONITORTIME }) => MONITORTIME >= STARTTIME && (!ENDTIME || MONITORTIME <= ENDTIME)),
    )
  })
  on('POST', `${patrol}/SaveRelationForm`, (c) => {
    if (!c.body?.UNIFIEDCODE) return saveRefusal('缺少灾害点编号')
    const crack = { ...c.body, GUID: randomUUID() }
    store.rows('QCQF_RELATION').push(crack)
    return saveResult(crack)
  })
  on('POST', `${patrol}/SaveEntity_All`, (c) => {
    const { MonitorRecordEntity: record, MonitorDataList: widths = [] } = c.body as Rec
    if (!record?.UNIFIEDCODE) return saveRefusal('缺少灾害点编号')
    if (!widths.every(({ GUID }: Rec) => store.find('QCQF_RELATION', 'GUID', GUID))) return saveRefusal('裂缝不存在')
    const GUID = randomUUID()
    const { UNIFIEDCODE, MONITORTIME } = record
    store.rows('QCQF_MONITORRECORD').push({ ...record, GUID })
    for (const { GUID: MONITORGUID, MONITORPOINTCODE, MONITORVALUE } of widths)
      store
        .rows('QCQF_VALUE')
        .push({ GUID: randomUUID(), UNIFIEDCODE, MONITORTIME, MONITORGUID, MONITORPOINTCODE, MONITORVALUE })
    return saveResult(GUID)
  })

  // ---- patrols of the surroundings (宏观巡查), with field names in lower case
  const around = 'TBL_QCQF_AROUNDRECORDApi'
  const macroPatrols = () => sortRows(store.rows('QCQF_AROUNDRECORD'), 'MONITORTIME', 'desc')
  on('GET', `${around}/GetPageListJsonByCondition`, (c) => {
    const named = store.rows('HAZARDBASICINFO').filter((row) => row.DISASTERNAME === filterOf(c).DISASTERNAME)
    const codes = named.map((row) => row.UNIFIEDCODE)
    return pageOf(
      c,
      macroPatrols()
        .filter((row) => codes.includes(row.UNIFIEDCODE))
        .map(lower),
    )
  })
  on('GET', `${around}/GetFormJsonByDate`, (c) =>
    hazardResult(
      macroPatrols()
        .filter((row) => String(row.MONITORTIME).startsWith(filterOf(c).MONITORTIME))
        .map(lower),
    ),
  )

  // ---- documents that are returned as JSON text
  for (const [table, key] of [
    ['QCQF_SANCHA', 'GUID'],
    ['QCQF_YJDRILL', 'GUID'],
    ['QCQF_YJBXCS', 'UNIFIEDCODE'],
  ] as const)
    on('GET', `TBL_${table}Api/GetFormJson`, (c) => textOf(store.find(table, key, c.query('keyValue'))))

  // ---- measuring devices of a watched point
  on('GET', 'MonitorpointinfoApi/GetDeviceInfoByHarzard', (c) => {
    const points = store.rows('JC_MONITORPOINTINFO').filter((row) => row.UNIFIEDCODE === c.query('unifycode'))
    return hazardResult(
      points.flatMap(({ MONITORPOINTCODE, UNIFIEDCODE }) => {
        const device = store.find('DEVICE', 'MonitorPointCode', MONITORPOINTCODE)
        const sensors = store.rows('SENSOR').filter((sensor) => device && sensor.device === device.GUID)
        return sensors.map((sensor) => ({
          devicecode: sensor.DeviceCode,
          devicename: sensor.RTUName,
          disasterunitcode: UNIFIEDCODE,
          monitorpointcode: MONITORPOINTCODE,
          devicetypecode: sensor.DeviceTypeCode,
        }))
      }),
    )
  })
  on('GET', 'MonitorpointinfoApi/GetDevicesByID/:code', (c) => {
    const sensor = store.find('SENSOR', 'DeviceCode', c.param.code)
    const device = sensor && store.find('DEVICE', 'GUID', sensor.device)
    return hazardResult(
      device ? { DEVICENAME: sensor.RTUName, MANUFACTURER: device.MANUFACTURER, INSTALLDATE: '2023-05-18' } : null,
    )
  })
  // For each day, return only the reading that the sensor took at 8 o'clock. The newest reading is first.
  on('GET', 'TBL_JC_OMBROMETERRECORD/GetPageListJson', (c) => {
    const { StartTime, EndTime, DEVICCECODE } = filterOf(c)
    const sensor = store.find('SENSOR', 'DeviceCode', DEVICCECODE)
    const start = parseTime(`${StartTime || timeFromNow().slice(0, 10)} 00:00:00`)
    const end = endOfDay(parseTime(`${EndTime || timeFromNow().slice(0, 10)} 00:00:00`))
    const rows = (sensor ? createSensorReadings(sensor, start, end) : [])
      .filter(({ time }) => time.slice(11, 13) === '08')
      .map(({ time, value, max, X }) => ({ monitortime: time, monitordata: value || max || X || 0 }))
    return pageOf(c, rows.reverse())
  })
  // Saves a patrol without widths of cracks. Unlike in other tables, every call adds a new record, even if the same
  // patrol is sent twice.
  on('POST', `${patrol}/SaveForm`, (c) => {
    if (!c.body?.UNIFIEDCODE) return saveRefusal('缺少灾害点编号')
    const GUID = randomUUID()
    store.rows('QCQF_MONITORRECORD').push({ ...c.body, GUID })
    return saveResult(GUID)
  })
}

export default family
