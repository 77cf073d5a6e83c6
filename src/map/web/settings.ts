/* Where the web pages find their servers. */
import { http } from '@/platform/http'
import { storage } from '@/platform/storage'
import type { Pair } from './common'

/**
 * The folder that holds the app, wherever it is served from: this code runs in the app itself and in web pages further
 * down.
 */
const root = (() => {
  if (typeof location === 'undefined') return ''
  return location.origin + location.pathname.replace(/(hybrid|tests)\/.*$/, '').replace(/[^/]*$/, '')
})()

export interface MapSettings {
  /** The web pages' own server: scheme and host, and ":" with the port. */
  domain: string
  port: string
  /** Ports of the hazard and the region service, which may stand on a host of its own. */
  port3: string
  port47: string
  domainSSO: string
  /** Media server. */
  mediaUrl: string
  /** GIS tile server, and the second one that serves some geological overlays. */
  tileServer: string
  tileServer2: string
  publicTileServer: string
  /** Where its tiles may be fetched to be kept: a page may show pictures from anywhere, but read those of its own only. */
  tileDownloadServer: string
  /** Public tiles only; a gateway may put it in instead. */
  tileKey: string
  mapCenter: Pair
}

export const mapSettings: MapSettings = {
  domain: typeof location === 'undefined' ? '' : location.origin,
  port: '',
  port3: '',
  port47: '',
  domainSSO: '',
  mediaUrl: '',
  tileServer: '',
  tileServer2: '',
  publicTileServer: '',
  tileDownloadServer: '',
  tileKey: '',
  mapCenter: [103.65, 31],
}

/** Takes over what a deployment's settings say about maps; everything else stands behind the app's own address. */
function take(given: Partial<Record<keyof MapSettings, unknown>>) {
  for (const key of Object.keys(mapSettings) as (keyof MapSettings)[])
    if (given[key]) Object.assign(mapSettings, { [key]: given[key] })
  const { domain } = mapSettings
  const absolute = (url: string) => (domain ? new URL(url || '/', domain).href.replace(/\/+$/, '') : url)
  mapSettings.tileServer = absolute(mapSettings.tileServer)
  mapSettings.tileServer2 = mapSettings.tileServer2 ? absolute(mapSettings.tileServer2) : mapSettings.tileServer
  mapSettings.publicTileServer = absolute(mapSettings.publicTileServer || '/tiles/DataServer')
  mapSettings.tileDownloadServer = absolute(mapSettings.tileDownloadServer || '/tiles')
}
take(typeof localStorage === 'undefined' ? {} : storage.get('settings') || {})

/** The app keeps its settings on the phone, but no key: pages that show public tiles fetch that first. */
export async function loadMapSettings() {
  const reply = await http.request({ url: `${root}settings.json`, method: 'GET' })
  if (reply?.statusCode === 200 && typeof reply.data === 'object') take(reply.data)
}

/** Address of a path on the web pages' server. */
export const serverUrl = (path: string) => mapSettings.domain + mapSettings.port + path

/** Pictures are named relative to a web page ("../../img/location.png"), also in stored records. */
export const pageAddress = (path: string) => (root ? new URL(path, `${root}hybrid/html/views/page/`).href : path)
