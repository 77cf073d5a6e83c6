/* URLs and ports of the servers that the web pages use. */
import { http } from '@/platform/http'
import { storage } from '@/platform/storage'
import type { LonLat } from './common'

/** URL of the app's main folder. Remove the subfolders, because this code also runs in web pages in subfolders. */
const root = (() => {
  if (typeof location === 'undefined') return ''
  return location.origin + location.pathname.replace(/(hybrid|tests)\/.*$/, '').replace(/[^/]*$/, '')
})()

export const mapSettings = {
  /** Main server of the web pages. `domain` is for example "https://example.com", `port` ":8080". */
  domain: typeof location === 'undefined' ? '' : location.origin,
  port: '',
  /** Port of the hazard service. */
  port3: '',
  /** Port of the region service. */
  port47: '',
  /** Host of the region service; '' if this host is `domain`. */
  domainSSO: '',
  /** URL of the media server, which stores photos, videos and other attached files. */
  mediaUrl: '',
  /** GIS tile server. */
  tileServer: '',
  /** Another tile server, for some geological overlays. */
  tileServer2: '',
  publicTileServer: '',
  /**
   * Server for the download of tiles for offline use. It must have the same origin as the app, because browsers don't
   * let a page read images from other origins.
   */
  tileDownloadServer: '',
  /** Key for the public tile service; '' if a gateway on the server adds the key. */
  tileKey: '',
  mapCenter: [103.65, 31] as LonLat,
}
type MapSettings = typeof mapSettings

/**
 * Applies the map settings of a deployment. If `tileServer2` is missing, it is the same as `tileServer`. Any other
 * missing tile server has the same host as the main server (`domain`).
 */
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

/**
 * Loads the settings again, to get the key for the public tile service, which is not stored on the phone. Pages that
 * show public tiles must call this first.
 */
export async function loadMapSettings() {
  const reply = await http.request({ url: `${root}settings.json`, method: 'GET' })
  if (reply?.statusCode === 200 && typeof reply.data === 'object') applySettings(reply.data)
}

/** Returns the full URL of a path on the main server of the web pages. */
export const toServerUrl = (path: string) => mapSettings.domain + mapSettings.port + path

/**
 * Returns the full URL of a file for the web pages, such as an image. `path` is relative to the folder
 * `hybrid/html/views/page/`, for example "../../img/location.png".
 */
export const toWebFileUrl = (path: string) => (root ? new URL(path, `${root}hybrid/html/views/page/`).href : path)
