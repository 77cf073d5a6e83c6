import { systemConfig } from '@/static/config/systemConfig'

/**
 * Returns the URL of a file on the media server. `serverPath` contains backslashes, and only its last four segments are
 * used.
 */
export function mediaFileUrl(serverPath: string | null | undefined): string {
  const segments = (serverPath ?? '').split('\\').slice(-4)
  return segments.some(Boolean) ? systemConfig.mediaDown + segments.map(encodeURIComponent).join('/') : ''
}

/** Returns the URL of a file on the hazard back-end, which lists its files as "path;key;extension". */
export const hazardServerFileUrl = (stored: string): string =>
  systemConfig.baseUrl + stored.split(';')[0]!.replace(/^\//, '')
