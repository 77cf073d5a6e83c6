import { http } from '@/platform/http'
import { storage } from '@/platform/storage'

/** Settings of a deployment, loaded from `settings.json` beside the app. */
const record = {
  /** Address of both back-ends; ends in "/". */
  baseUrl: '',
  /** Address of the media server; doesn't end in "/". */
  mediaUrl: '',
  /** Address of the object store. */
  miniOUrl: '',
  /** Internal address of the object store. If the URL of a stored file contains it, the app uses `miniOUrl`. */
  miniourl: '',
  /** Address for showing and downloading stored files; ends in "/". */
  mediaDown: '',
  /** Server for base maps and overlays. */
  tileServer: '',
  /** Public map tile service. */
  publicTileServer: '',
  /** Another map tile server, for some overlays. Optional: if it is missing, `tileServer` is used. */
  tileServer2: '',
  /**
   * Server to which local web pages send their requests, and its port, such as ":8080". Optional: without them, local
   * web pages use the server of the app.
   */
  domain: '',
  port: '',
  /** Port of the hazard service on `domain`, for local web pages. Optional. */
  port3: '',
  /** Host and port of the region service, for local web pages. Optional: without a host, `domain` is used. */
  domainSSO: '',
  port47: '',
  /** Initial centre of a map: longitude, latitude. */
  mapCenter: [0, 0] as [number, number],
  /** Service that finds the postal address of a position. */
  addressService: '',
  /** Messaging service (a WebSocket). */
  messagingUrl: '',
  /** Service that returns the signature with which a user signs in to the messaging service. */
  signatureUrl: '',
  sdkappid: 0,
  /** Id of the media server's module that stores the files of records. */
  nisjbrhc: '',
  /** Role ids sent at sign-in: examiner, trainee, administrator. */
  KPYD: '',
  XYD: '',
  roleId: '',
  /** 'dev' turns the console output on. */
  mode: '',
  /** Division code at the root of the training regions. */
  rootRegionCode: '',

  // No page uses these settings, and a deployment may leave them out.
  sideUrl: '',
  mediaId: '',
  nodeID: '',
  zgrdsqId: '',
  tzzyqkId: '',
  department: '',

  // Secrets: never shown, logged or stored.
  /** Client credential of the training back-end. */
  gdToken: '',
  /** Key and initialisation vector of the cipher for passwords and face pictures, 16 characters. */
  cipherKey: '',
  /** The `appkey` for flow-data calls of the monitoring platform. */
  flowDataKey: '',
  /** Key of the public map tile service. */
  tileKey: '',
}
type SystemConfig = typeof record

const SECRETS: (keyof SystemConfig)[] = ['gdToken', 'cipherKey', 'flowDataKey', 'tileKey']
/** The end that each address must have: `parseSettings` adds a missing "/", or removes the "/" if the end is ''. */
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
const STORAGE_KEY = 'settings'

type Given = Record<string, unknown>

/**
 * Reads the known settings from a file. An address without a host gets the host of `origin`. `undefined`: the file is
 * no settings file, because `baseUrl` is missing.
 */
export function parseSettings(file: unknown, origin: string): Partial<SystemConfig> | undefined {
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
  const settings = reply?.statusCode === 200 ? parseSettings(reply.data, location.origin) : undefined
  if (!settings) return false
  Object.assign(record, settings)
  try {
    storage.set(STORAGE_KEY, withoutSecrets(settings))
  } catch {
    // Storage is full. Continue without storing the settings, which only an offline start needs.
  }
  return true
}

let loading: Promise<boolean> | undefined

/**
 * Resolves with whether the settings are loaded. Every server call waits for this. After a failure, the next call loads
 * the settings again.
 */
export function settingsReady(): Promise<boolean> {
  return (loading ??= load()
    .catch(() => false)
    .then((ok) => {
      if (!ok) loading = undefined
      return ok
    }))
}

// Until the settings are loaded, use those that the phone has stored. They contain no secrets.
Object.assign(record, storage.get(STORAGE_KEY) || {})

export const systemConfig: Readonly<SystemConfig> = record
