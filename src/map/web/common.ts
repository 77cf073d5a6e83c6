/* Storage and small helper functions of the web pages. */
import { calculateGcj02Offset } from '@/platform/datum'

export type LonLat = [longitude: number, latitude: number]

/**
 * Reads a text from the storage that the web pages share, such as `MD5Token` or `userInfo`. The app itself uses
 * `storage`.
 */
export const getStorage = (key: string): string | undefined => localStorage.getItem(key) ?? undefined
export const setStorage = (key: string, value: unknown) => localStorage.setItem(key, String(value))

/** Returns four random hexadecimal digits. */
export const S4 = () => crypto.getRandomValues(new Uint16Array(1))[0]!.toString(16).padStart(4, '0')
export { NewGuid } from '@/core/ids'

/**
 * Converts a position from the datum GCJ-02 to WGS-84, by subtracting the offset at this position. Exact to a few
 * metres.
 */
export function gcj02towgs84([longitude, latitude]: LonLat): LonLat {
  const [east, north] = calculateGcj02Offset(longitude, latitude)
  return [longitude - east, latitude - north]
}

/** Converts a position from the datum BD-09 to the datum GCJ-02. */
export function baiduDecrypt(longitude: number, latitude: number): LonLat {
  const x = longitude - 0.0065
  const y = latitude - 0.006
  const wave = (Math.PI * 3000) / 180
  const z = Math.hypot(x, y) - 0.00002 * Math.sin(y * wave)
  const theta = Math.atan2(y, x) - 0.000003 * Math.cos(x * wave)
  return [z * Math.cos(theta), z * Math.sin(theta)]
}

/** Returns a time in the time zone of the phone as text, such as "2024-03-02 09:05:07". */
export function getLocaleDatetime(time = new Date()): string {
  const twoDigits = (n: number) => String(n).padStart(2, '0')
  const day = [time.getFullYear(), twoDigits(time.getMonth() + 1), twoDigits(time.getDate())].join('-')
  return `${day} ${[time.getHours(), time.getMinutes(), time.getSeconds()].map(twoDigits).join(':')}`
}

export const isObj = (value: unknown): value is Record<string, unknown> =>
  Object.prototype.toString.call(value) === '[object Object]'
export const isObjectEmpty = (record: object) => Object.keys(record).length === 0
export const copyObj = (value: unknown): Record<string, unknown> => ({ ...(value as object) })
/** Returns the fields as "&a=1&b=2". Does not encode the values: callers must do this. */
export const objTostr = (record: Record<string, unknown>) =>
  Object.entries(record)
    .map(([key, value]) => `&${key}=${value}`)
    .join('')

/** Field names of a new basic-info record of a hazard point, spelled as the server spells them. */
const BASIC_INFO =
  'DISASTERTYPE UNIFIEDCODE DISASTERUNITNAME OUTDOORCODE INDOORCODE PROVINCE PROVINCENAME CITY CITYNAME TOWN TOWNNAME LOCATION LONGITUDE LATITUDE X Y Z ALTTOP altbotom controlstate groundwatertype tectonicregion earthquakeintensity curstablestatus stabletrend threatenpeople threatenassets disasterlevel dangerlevel treatmentsuggestion hiddendanger monitorsuggestion destroyedhome destroyedroad destroyedcanal guid projectid COUNTY COUNTYNAME'
/** Returns a basic-info record without values. */
export const $BasicinfoDTO = (): Record<string, null> =>
  Object.fromEntries(BASIC_INFO.split(' ').map((name) => [name, null]))
