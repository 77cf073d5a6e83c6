import { systemConfig } from '@/static/config/systemConfig'

/**
 * Address for showing a file of the media server. The server names it by a path with backslashes, of which only the
 * last four segments count.
 */
export function displayAddress(serverPath: string | null | undefined): string {
  const segments = (serverPath ?? '').split('\\').slice(-4)
  return segments.some(Boolean) ? systemConfig.mediaDown + segments.map(encodeURIComponent).join('/') : ''
}

/** Address for showing a file that the hazard back-end lists as path, key and extension. */
export const attachmentAddress = (stored: string): string =>
  systemConfig.baseUrl + stored.split(';')[0]!.replace(/^\//, '')
