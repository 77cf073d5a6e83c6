/* Small stateless functions that every part of the client shares. */
import { NewGuid } from '@/core/ids'
import { cbc } from '@noble/ciphers/aes.js'
import { calculateGcj02Offset } from '@/platform/datum'
import { systemConfig } from '@/static/config/systemConfig'
import { dayText, parseLocalDate, timeText } from '@/core/dates'
import { jwtDecode } from '@/core/jwt'
import { isDev, print, printError } from './print'

// eslint-disable-next-line @typescript-eslint/no-explicit-any
type AnyRecord = Record<string, any>

const WEEK = ['星期日', '星期一', '星期二', '星期三', '星期四', '星期五', '星期六']

/** Returns random hexadecimal digits in lower case. */
function randomHex(digits: number): string {
  const bytes = crypto.getRandomValues(new Uint8Array(Math.ceil(digits / 2)))
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0'))
    .join('')
    .slice(0, digits)
}

/** Removes repeated, leading and trailing slashes, but keeps the two slashes after the scheme. */
const cleanSlashes = (address: string) => address.split('/').filter(Boolean).join('/').replace('/', '//')

function base64(bytes: Uint8Array): string {
  let text = ''
  // Convert the bytes in pieces, because a face picture has more bytes than a function can take arguments.
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  return btoa(text)
}

export const util = {
  get isDev(): boolean {
    return isDev()
  },

  // These functions write to the console, and only in development mode.
  debug: (value: unknown): void => print('log', 10, value),
  log: (value: unknown): void => print('log', 17, value),
  info: (value: unknown): void => print('info', 24, value),
  warn: (value: unknown): void => print('warn', 31, value),
  error: printError,

  /** Adds `query` to the address. `undefined`: `query` is not a record. */
  appendQueryParams(address: string, query: Record<string, unknown>): string | undefined {
    if (util.typeOf(query) !== 'object') return undefined
    const pairs = Object.entries(query).map(([key, value]) => `${key}=${encodeURIComponent(String(value))}`)
    return address + (address.includes('?') ? '&' : '?') + pairs.join('&')
  },

  /** Returns the type name of a value: "array", "object" for a plain record, "null", "date", "string" and so on. */
  typeOf: (value: unknown): string => Object.prototype.toString.call(value).slice(8, -1).toLowerCase(),

  /**
   * Returns a copy of a value. Lists and plain records inside it are copied, too. Other values, such as dates, are
   * shared with the original.
   */
  deepCopy<T>(value: T): T {
    if (Array.isArray(value)) return value.map((item) => util.deepCopy(item)) as T
    if (util.typeOf(value) !== 'object') return value
    return Object.fromEntries(Object.entries(value as AnyRecord).map(([key, item]) => [key, util.deepCopy(item)])) as T
  },

  firstLetterCase: (text: string): string => text.charAt(0).toUpperCase() + text.slice(1),

  /** Returns 36 random hexadecimal digits without hyphens. */
  uuid(): string {
    const digits = randomHex(36)
    const variant = ((parseInt(digits[20], 16) & 3) | 8).toString(16)
    return `${digits.slice(0, 16)}4${digits.slice(17, 20)}${variant}${digits.slice(21)}`
  },

  /** Makes the key of a record that is created on the phone: 8-4-4-4-12 digits. */
  NewGuid,

  /** Returns the current time, as 2024-03-05 08:09:10. */
  getDateStr: (): string => timeText(),

  getCurrentMonthFirstDay: (): string => `${dayText().slice(0, 8)}01`,

  getCurrentMonthLastDay(): string {
    const now = new Date()
    return dayText(new Date(now.getFullYear(), now.getMonth() + 1, 0))
  },

  dateLater(date: Date | string | number): { time: string; week: string } {
    const day = parseLocalDate(date)
    return { time: dayText(day ?? ''), week: day ? WEEK[day.getDay()] : '' }
  },

  /** Returns the day that is `days` after `date`, or after today if `date` is empty. */
  getNearDay(date: Date | string | number | undefined | null, days: number): string {
    const from = date ? parseLocalDate(date) : new Date()
    if (!from) return ''
    return dayText(new Date(from.getFullYear(), from.getMonth(), from.getDate() + Number(days)))
  },

  /**
   * Returns a record with exactly the keys of `template`. Each value comes from `source` if `source` has the key,
   * otherwise from `template`.
   */
  diff<T extends AnyRecord>(template: T, source: AnyRecord): T {
    const record: AnyRecord = { ...template }
    for (const key of Object.keys(template)) if (Object.hasOwn(source, key)) record[key] = source[key]
    return record as T
  },

  /** Converts a GCJ-02 position to WGS-84. Returns [longitude, latitude], which may be wrong by a few metres. */
  gcj02towgs84({ longitude, latitude }: { longitude: number; latitude: number }): [number, number] {
    const [east, north] = calculateGcj02Offset(longitude, latitude)
    return [longitude - east, latitude - north]
  },

  /** Returns the current date as 2024年03月05日 if `day` is `true`; otherwise the time as 08:09. */
  getChineseStr(day?: boolean): string {
    const now = timeText()
    return day ? `${now.slice(0, 4)}年${now.slice(5, 7)}月${now.slice(8, 10)}日` : now.slice(11, 16)
  },

  /**
   * Whether a password is too weak: it needs 8 characters, with a letter, a digit and a special character. Like the
   * servers, this never counts the first character as special, but counts each later capital letter as special.
   */
  checkPassword(password?: string | null): boolean {
    if (!password) return true
    const classes = [/[a-z]/i, /\d/, /[^][^a-z0-9]/].filter((kind) => kind.test(password)).length
    return password.length < 8 || classes < 3
  },

  isPoneAvailable: (text: string): boolean => /^1[3-9]\d{9}$/.test(text),

  /** Whether a text has the layout of an 18-character identity number. The check character is not verified. */
  checkSFZ: (text: string): boolean =>
    /^[1-9]\d{5}(18|19|20)\d{2}(0[1-9]|1[0-2])(0[1-9]|[12]\d|3[01])\d{3}[\dX]$/.test(text),

  /** Encrypts a text for the back-ends: AES-CBC, as Base64. */
  encrypt(text: string): string {
    const key = new TextEncoder().encode(systemConfig.cipherKey)
    return base64(cbc(key, key).encrypt(new TextEncoder().encode(text)))
  },

  /** Returns the URL of a stored picture or document. */
  GetminiOUrl(path?: string | null): string {
    if (!path) return ''
    if (path.includes('http')) {
      const address = cleanSlashes(path.replace('\\', '/'))
      const { miniourl, miniOUrl } = systemConfig
      return miniourl ? address.replace(miniourl, () => miniOUrl) : address
    }
    const start = path.indexOf('bladex')
    const stored = start >= 0 && start < 5
    return cleanSlashes((stored ? systemConfig.miniOUrl : systemConfig.baseUrl) + path)
  },

  jwtDecode,
}
