import { http } from '@/platform/http'
import { storage } from '@/platform/storage'

/** The deployment's settings. They come with `settings.json` beside the app; nothing else changes from one deployment to the next. */
export interface SystemConfig {
  /** Both back-ends; ends in "/". */
  baseUrl: string
  /** Media server; no closing "/". */
  mediaUrl: string
  /** Object store by address and by host name; addresses stored with the second are shown with the first. */
  miniOUrl: string
  miniourl: string
  /** Stored files for showing and downloading; ends in "/". */
  mediaDown: string
  /** Base maps and overlays, and the public tile service. */
  tileServer: string
  publicTileServer: string
  /** Only where they stand elsewhere: second tile server; host and ":port" of the map pages' own calls. */
  tileServer2: string
  domain: string
  port: string
  /** The same for the hazard and the region service of the web pages. */
  port3: string
  domainSSO: string
  port47: string
  /** Where maps open: longitude, latitude. */
  mapCenter: [number, number]
  /** Names the place of a position. */
  addressService: string
  /** Messaging service (a WebSocket) and the signatures for it. */
  messagingUrl: string
  signatureUrl: string
  sdkappid: number
  /** Mark of the media server's module that files of records lie in. */
  nisjbrhc: string
  /** Role ids sent at sign-in: examiner, trainee, administrator. */
  KPYD: string
  XYD: string
  roleId: string
  /** 'dev' turns the console output on. */
  mode: string
  /** Division code at the root of the training regions. */
  rootRegionCode: string

  // No page reads these, and no deployment has to name them.
  sideUrl: string
  mediaId: string
  nodeID: string
  zgrdsqId: string
  tzzyqkId: string
  department: string

  // Secrets: never shown, logged or stored.
  /** Client credential of the training back-end. */
  gdToken: string
  /** Key and first block of the cipher for passwords and face pictures, 16 characters. */
  cipherKey: string
  /** Monitoring platform: the `appkey` of its flow-data calls. */
  flowDataKey: string
  /** Public map tile service. */
  tileKey: string
}

const SECRETS: (keyof SystemConfig)[] = ['gdToken', 'cipherKey', 'flowDataKey', 'tileKey']
/** How each address ends. */
const ENDINGS: Record<string, string> = {
  baseUrl: '/',
  sideUrl: '/',
  mediaUrl: '',
  miniOUrl: '/',
  miniourl: '/',
  mediaDown: '/',
  tileServer: '',
  publicTileServer: '',
  addressService: '',
  messagingUrl: '',
  signatureUrl: '',
}
const KEPT = 'settings'

const record: SystemConfig = {
  baseUrl: '',
  sideUrl: '',
  mediaUrl: '',
  miniOUrl: '',
  miniourl: '',
  mediaDown: '',
  tileServer: '',
  publicTileServer: '',
  tileServer2: '',
  domain: '',
  port: '',
  port3: '',
  domainSSO: '',
  port47: '',
  mapCenter: [0, 0],
  addressService: '',
  messagingUrl: '',
  signatureUrl: '',
  sdkappid: 0,
  mediaId: '',
  nisjbrhc: '',
  nodeID: '',
  KPYD: '',
  XYD: '',
  roleId: '',
  zgrdsqId: '',
  tzzyqkId: '',
  mode: '',
  department: '',
  rootRegionCode: '',
  gdToken: '',
  cipherKey: '',
  flowDataKey: '',
  tileKey: '',
}

type Given = Record<string, unknown>

/** The known settings of a file, addresses made absolute on `origin`; undefined when it is none. */
export function readSettings(file: unknown, origin: string): Partial<SystemConfig> | undefined {
  const given = file as Given | undefined
  if (typeof given !== 'object' || !given?.baseUrl) return undefined
  const absolute = (key: string, value: unknown) => {
    const url = new URL(String(value), origin).href.replace(/\/*$/, ENDINGS[key])
    return key === 'messagingUrl' ? url.replace(/^http/, 'ws') : url
  }
  return Object.fromEntries(
    Object.entries(given)
      .filter(([key]) => key in record)
      .map(([key, value]) => [key, key in ENDINGS && value ? absolute(key, value) : value]),
  )
}

const withoutSecrets = (settings: Partial<SystemConfig>) =>
  Object.fromEntries(Object.entries(settings).filter(([key]) => !SECRETS.includes(key as keyof SystemConfig)))

async function load(): Promise<boolean> {
  const reply = await http.request({
    url: new URL('settings.json', document.baseURI).href,
    method: 'GET',
    timeout: 15_000,
  })
  const settings = reply?.statusCode === 200 ? readSettings(reply.data, location.origin) : undefined
  if (!settings) return false
  Object.assign(record, settings)
  try {
    storage.set(KEPT, withoutSecrets(settings))
  } catch {
    // No room: only a start without a network would need them.
  }
  return true
}

let loading: Promise<boolean> | undefined

/** True once the whole record is there. Asks again when the last try failed: every server call waits for this. */
export function settingsReady(): Promise<boolean> {
  return (loading ??= load()
    .catch(() => false)
    .then((ok) => {
      if (!ok) loading = undefined
      return ok
    }))
}

// A start without a network has at least what is no secret.
Object.assign(record, storage.get(KEPT) || {})

export const systemConfig: Readonly<SystemConfig> = record
