/* Records for the maps: reported disasters and dangers, rain stations, monitoring points with their devices, rescue
   teams, experts and supplies. Most of them are near hazard points, and a few have no valid position. */
import { dayFromNow, HOUR_MS, parseTime, timeFromNow } from '../clock'
import { findDivision } from '../families/regions'
import type { Rec, Store } from '../store'
import { hazardCounties } from './places'

const day = 24 * HOUR_MS
const guid = (kind: string, n: number) => `${kind}-0000-4000-8000-${String(n).padStart(12, '0')}`

/** A number between 0 and 1 that looks random but is always the same for the same arguments. */
export const fixedRandom = (...seeds: (string | number)[]): number => {
  let hash = 2166136261
  for (const letter of seeds.join('|')) hash = Math.imul(hash ^ letter.charCodeAt(0), 16777619)
  hash = Math.imul(hash ^ (hash >>> 15), 2246822519)
  return ((hash ^ (hash >>> 13)) >>> 0) / 2 ** 32
}

/** The fields of a record that name its province, city and county. */
function divisionOf(county: string): Rec {
  const area = findDivision(county)!
  const city = findDivision(area.parent)!
  return { PROVINCE: city.parent, CITY: city.code, COUNTY: county, COUNTYNAME: area.name }
}

/** A report of a disaster or danger. Old reports use letters as codes, and new reports use digits. */
function caseOf(point: Rec, n: number): Rec {
  const old = n % 5 === 4
  const disaster = n % 2 === 0
  const level = n % 4
  const time = timeFromNow(-(n * 31 + 5) * HOUR_MS)
  return {
    GUID: guid('case0000', n),
    UNIFIEDCODE: guid('case0000', n),
    DISASTERCODE: point.UNIFIEDCODE,
    DISASTRENAME: point.DISASTERNAME,
    DISASTRETYPE: point.DISASTERTYPE,
    DANGECASETITLE: `${point.DISASTERNAME}${disaster ? '灾情' : '险情'}`,
    ISZAIQINGORXIANQING: (old ? ['A', 'B'] : ['1', '2'])[disaster ? 0 : 1],
    ALARMLEVEL: old ? 'DCBA'[level] : String(level + 1),
    HAPPENPLACE: point.LOCATION,
    // The fourth report has no position, like a report by telephone.
    LONGITUDE: n === 3 ? '' : point.LONGITUDE,
    LATITUDE: n === 3 ? '' : point.LATITUDE,
    OCCURTIME: time,
    RECEIVEDATE: time,
    ALARMTIME: time,
    ALARMSOURCE: '群众报告',
    ALARMPERSON: ['何敏', '罗军', '杨兰'][n % 3],
    PHONE: `1390000${String(n).padStart(4, '0')}`,
    ALARMDETAIL: disaster ? '后缘垮塌，掩埋道路约20米' : '后缘裂缝加宽，前缘有小块掉落',
    THREATENPERSON: String(5 + ((n * 7) % 60)),
    THREATENMONEY: String(30 + ((n * 41) % 700)),
    DAETH: '0',
    CAICHANLOSS: disaster ? String(n * 3) : '0',
    ...Object.fromEntries(
      ['PROVINCE', 'PROVINCENAME', 'CITY', 'CITYNAME', 'COUNTY', 'COUNTYNAME', 'TOWN', 'TOWNNAME'].map((key) => [
        key,
        point[key],
      ]),
    ),
    XZQH: point.COUNTY,
    XZQHNAME: point.COUNTYNAME,
  }
}

/** Name and data fields of a sensor, by its type code. */
const sensors: Record<string, [name: string, field: string]> = {
  '01': ['雨量计', 'value'],
  '05': ['表面位移计', 'value'],
  '07': ['GNSS位移站', 'gpsTotalX,gpsTotalY,gpsTotalZ'],
  '17': ['裂缝计', 'value'],
  '30': ['加速度计', 'max'],
}

export function seedMonitoring(store: Store): void {
  const points = store.rows('HAZARDBASICINFO')
  store.rows('YJZH_DANGECASEINFO').push(...points.filter((_, n) => n % 3 === 0).map(caseOf))

  const spread = hazardCounties.flatMap((place) => [0, 1, 2].map((n) => ({ ...place, n })))
  spread.forEach(({ code, longitude, latitude, n }, at) => {
    const national = n === 0
    store.rows('QXYB_WEATHERSTATION').push({
      ID: `S${5600 + at}`,
      CODE: code,
      NAME: `${findDivision(code)!.name}${['国家气象站', '北区雨量站', '南区雨量站'][n]}`,
      FORACASTLEVEL: national ? 4 : 14,
      LONGITUDE: at === 5 ? 0 : Number((longitude + (n - 1) * 0.06).toFixed(5)),
      LATITUDE: at === 5 ? 0 : Number((latitude + (n - 1) * 0.045).toFixed(5)),
      CREATETIME: `2023-0${(at % 9) + 1}-11 10:00:00`,
      ...divisionOf(code),
      /** Number of days for which the station has readings. */
      days: [30, 3, 0][at] ?? 30,
    })
  })

  points
    .filter((_, n) => n % 4 === 0)
    .forEach((point, n) => {
      const MONITORPOINTCODE = `${point.UNIFIEDCODE}JC01`
      const MONITORPOINTNAME = `${point.DISASTERNAME}监测点`
      store.rows('JC_MONITORPOINTINFO').push({
        MONITORPOINTCODE,
        MONITORPOINTNAME,
        UNIFIEDCODE: point.UNIFIEDCODE,
        DISASTERUNITNAME: point.DISASTERNAME,
        AREANAME: `${point.COUNTYNAME}监测区`,
        CONTACTPEOPLENAME: '陈志强',
        CONTACTDEPTNAME: '四川省地质环境监测站',
        LOCATION: point.LOCATION,
        LONGITUDE: point.LONGITUDE,
        LATITUDE: point.LATITUDE,
        GEOFEATURE: '第四系残坡积层，碎石土为主',
        SETDATE: `2023-0${(n % 9) + 1}-1${n % 9}`,
        MODIFYTIME: timeFromNow(-n * 7 * HOUR_MS),
        MONITORCOUNTYCODE: point.COUNTY,
        MONITORTYPE: '1',
        PROVINCE: point.PROVINCE,
        CITY: point.CITY,
        COUNTY: point.COUNTY,
      })
      // The first point has all types of sensors, and the fourth point has no sensors.
      const types = n === 0 ? ['05', '07', '30', '01'] : n === 3 ? [] : [['17', '01'], ['05'], ['07']][n % 3]
      if (!types.length) return
      const device = guid('device00', n)
      store.rows('DEVICE').push({
        GUID: device,
        NAME: `${point.DISASTERNAME}一体化监测站`,
        DEVICETYPE: types[0],
        DEVICETYPENAME: sensors[types[0]][0],
        MANUFACTURER: '成都山地监测设备有限公司',
        LOCATION: point.LOCATION,
        STATUS: n % 4 === 2 ? 0 : 1,
        MonitorPointName: MONITORPOINTNAME,
        MonitorPointCode: MONITORPOINTCODE,
        dataList: [],
      })
      types.forEach((type, at) => {
        const DeviceCode = `${MONITORPOINTCODE}-${type}`
        store.rows('SENSOR').push({
          DeviceId: guid('sensor00', n * 10 + at),
          DeviceCode,
          DeviceTypeCode: type,
          TypeName: sensors[type][0],
          SENSORNO: `${type}${String(n * 10 + at).padStart(4, '0')}`,
          RTUName: `${point.DISASTERNAME}${sensors[type][0]}`,
          Field: sensors[type][1],
          No: at + 1,
          device,
        })
        if (n % 3 === 0 && type !== '01')
          store.rows('WARNING').push({
            MonitorPointCode: MONITORPOINTCODE,
            DeviceCode,
            WarningLevel: 'DCBA'[n % 4],
            WarningTime: timeFromNow(-(n + at + 1) * HOUR_MS),
            WarningDescription: `${point.DISASTERNAME}${sensors[type][0]}24小时变化量超过${'红橙黄蓝'[n % 4]}色预警阈值，请及时核查。`,
          })
      })
    })

  const near = (n: number, step: number) => ({
    LONGITUDE: (103.62 + step * Math.sqrt(n + 1) * Math.cos(n * 2.4)).toFixed(5),
    LATITUDE: (31.06 + step * Math.sqrt(n + 1) * Math.sin(n * 2.4)).toFixed(5),
  })
  const towns = ['蒲阳', '聚源', '青城山', '龙池', '天马', '石羊', '安龙', '中兴']
  const people = ['罗军', '杨兰', '谢成', '邓平', '唐丽', '许强', '韩梅']
  for (let n = 0; n < 12; n++)
    store.rows('RESCUETEAM').push({
      GUID: guid('team0000', n),
      JYDWMC: `${towns[n % 8]}${n < 8 ? '应急抢险队' : '民兵救援分队'}`,
      FZR: people[n % 7],
      FZRDH: `1380001${String(n).padStart(4, '0')}`,
      ADDRESS: `都江堰市${towns[n % 8]}镇人民路${n + 3}号`,
      ...near(n, 0.06),
    })
  for (let n = 0; n < 9; n++)
    store.rows('EXPERT').push({
      GUID: guid('expert00', n),
      EXPERTNAME: people[(n * 3) % 7],
      MOBILE: `1380002${String(n).padStart(4, '0')}`,
      ORGANIZENAME: ['四川省地质环境监测站', '成都理工大学', '四川省地质工程勘察院'][n % 3],
      // One expert is travelling and has no complete position.
      ...(n === 4 ? { LONGITUDE: '103.7', LATITUDE: '' } : near(n, 0.09)),
    })
  for (let n = 0; n < 34; n++)
    store.rows('SUPPLY').push({
      GUID: guid('supply00', n),
      WZMC: ['帐篷', '编织袋', '发电机', '应急灯', '雨衣', '铁锹'][n % 6],
      WZSL: String(20 + ((n * 17) % 300)),
      CFDZ: `都江堰市${towns[n % 8]}镇物资库`,
      ...near(n, 0.012),
    })
}

// ---- readings, calculated on request up to the current time

/** Rain of a day. Dry days have a reading of 0. */
const rainOf = (station: string, date: string) => {
  const luck = fixedRandom(station, date)
  return luck < 0.45 ? 0 : Number(((luck - 0.45) * 90).toFixed(1))
}

/** Readings of a rain station, one for each day, oldest first. Before 8 o'clock there is no reading for today. */
export function createStationRain(station: Rec, from = '', to = '9999'): Rec[] {
  const latest = timeFromNow().slice(11) < '08:00:00' ? 1 : 0
  return Array.from({ length: station.days }, (_, n) => dayFromNow(-(station.days - 1 - n + latest) * day))
    .filter((date) => date >= from.slice(0, 10) && date <= to)
    .map((date) => ({
      ID: station.ID,
      RAINFALLVALUE: rainOf(station.ID, date),
      COLLECTIONTIME: `${date} 08:00:00`,
    }))
}

/** Rain of each day, with the total since `start`. */
export function createDailyRain(code: string, start: number, end: number): Rec[] {
  let Total = 0
  const rows: Rec[] = []
  for (let time = start; time <= Math.min(end, Date.now()); time += day) {
    const date = dayFromNow(time - Date.now())
    const Value = rainOf(code, date)
    Total = Number((Total + Value).toFixed(1))
    rows.push({ TimeInter: date, Value, Total })
  }
  return rows
}

/** The hourly readings of a sensor. Some values are missing, and every week there is a gap of a few hours. */
export function createSensorReadings(sensor: Rec, start: number, end: number): Rec[] {
  const { DeviceCode: code, DeviceTypeCode: type } = sensor
  const rows: Rec[] = []
  for (let time = Math.ceil(start / HOUR_MS) * HOUR_MS; time <= Math.min(end, Date.now()); time += HOUR_MS) {
    const hours = time / HOUR_MS
    if (hours % 168 > 150 && hours % 168 < 160) continue
    const silent = fixedRandom(code, 'gap', hours) < 0.06
    const at = (axis: string, size: number) =>
      silent
        ? ''
        : Number(
            (
              size * Math.sin(hours / 37 + fixedRandom(code, axis) * 6) +
              fixedRandom(code, axis, hours) * size * 0.2
            ).toFixed(2),
          )
    const reading = { time: timeFromNow(time - Date.now()) }
    if (type === '07') rows.push({ ...reading, X: at('X', 4), Y: at('Y', 9), Z: at('Z', 6) })
    else if (type === '30') rows.push({ ...reading, value: '', max: at('max', 12) })
    else rows.push({ ...reading, value: at('value', 15) })
  }
  return rows
}

/** End of the day that contains `time`, in China's time. */
export const endOfDay = (time: number) => parseTime(`${dayFromNow(time - Date.now())} 23:59:59`)
