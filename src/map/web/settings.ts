/* Addresses of the servers that the web pages use. */
import { http } from '@/platform/http'
import { storage } from '@/platform/storage'
import type { LonLat } from './common'

/** Address of the folder that holds the app. This code runs in the app's own page and in web pages in subfolders. */
const root = (() => {
  if (typeof location === 'undefined') return ''
  return location.origin + location.pathname.replace(/(hybrid|tests)\/.*$/, '').replace(/[^/]*$/, '')
})()

export interface MapSettings {
  /** The web pages' own server: `domain` is scheme and host, `port` is ":" with the number. */
  domain: string
  port: string
  /** Ports of the hazard service and of the region service. `domainSSO`: host of the region service, if it has one. */
  port3: string
  port47: string
  domainSSO: string
  /** Media server. */
  mediaUrl: string
  /** GIS tile server; `tileServer2` is a second one, for some geological overlays. */
  tileServer: string
  tileServer2: string
  publicTileServer: string
  /** Source of tiles for offline use. A page may show images of any origin, but read only those of its own. */
  tileDownloadServer: string
  /** Key of the public tile service; empty if a gateway adds the key. */
  tileKey: string
  mapCenter: LonLat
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

/** Applies the map settings of a deployment. A server without a setting is expected at the app's own address. */
function applySettings(given: Partial<Record<keyof MapSettings, unknown>>) {
  for (const key of Object.keys(mapSettings) as (keyof MapSettings)[])
    if (given[key]) Object.assign(mapSettings, { [key]: given[key] })
  const { domain } = mapSettings
  const absolute = (url: string) => (domain ? new URL(url || '/', domain).href.replace(/\/+$/, '') : url)
  mapSettings.tileServer = absolute(mapSettings.tileServer)
  mapSettings.tileServer2 = mapSettings.tileServer2 ? absolute(mapSettings.tileServer2) : mapSettings.tileServer
  mapSettings.publicTileServer = absolute(mapSettings.publicTileServer || '/tiles/DataServer')
  mapSettings.tileDownloadServer = absolute(mapSettings.tileDownloadServer || '/tiles')
}
applySettings(typeof localStorage === 'undefined' ? {} : storage.get('settings') || {})

/** Reads the tile key, which the app does not store on the phone. Pages with public tiles call this first. */
export async function loadMapSettings() {
  const reply = await http.request({ url: `${root}settings.json`, method: 'GET' })
  if (reply?.statusCode === 200 && typeof reply.data === 'object') applySettings(reply.data)
}

/** Full address of a path on the web pages' server. */
export const serverUrl = (path: string) => mapSettings.domain + mapSettings.port + path

/** Images are named relative to the folder of a web page ("../../img/location.png"), in stored records too. */
export const pageAddress = (path: string) => (root ? new URL(path, `${root}hybrid/html/views/page/`).href : path)
