import { systemConfig } from '@/static/config/systemConfig'

/** Where a stored file is shown from. The media server names it by a path with backslashes; its last four segments count. */
export function displayAddress(serverPath: string | null | undefined): string {
  const segments = (serverPath ?? '').split('\\').slice(-4)
  return segments.some(Boolean) ? systemConfig.mediaDown + segments.map(encodeURIComponent).join('/') : ''
}

/** The same of a file as the hazard back-end lists it: path, key and extension. */
export const storedAddress = (stored: string): string => systemConfig.baseUrl + stored.split(';')[0]!.replace(/^\//, '')
