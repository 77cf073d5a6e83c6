/*
 * Paths, folders and types of files: `_doc/...` is the app's permanent private folder, `tmp/...` lasts until the next
 * reload.
 */

export interface FileLocation {
  folder: string[]
  name: string
}

/** Splits a path into folders and name. `undefined`: the path is invalid or outside `_doc/` and `tmp/`. */
export function parsePath(path: string): FileLocation | undefined {
  const parts = path.replace(/\/$/, '').split('/')
  const isValid = parts.every((part) => part && part !== '.' && part !== '..' && !/[\\\0]/.test(part))
  if (!isValid || parts.length < 2 || !['_doc', 'tmp'].includes(parts[0])) return undefined
  return { folder: parts.slice(0, -1), name: parts.at(-1)! }
}

export function parsePathOrThrow(path: string): FileLocation {
  const parsed = parsePath(path)
  if (!parsed) throw new Error(`No path of a file: ${path}`)
  return parsed
}

export async function openFolder(folder: string[], create = false): Promise<FileSystemDirectoryHandle> {
  let at = await navigator.storage.getDirectory()
  for (const name of folder) at = await at.getDirectoryHandle(name, { create })
  return at
}

const TYPES: Record<string, string> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  bmp: 'image/bmp',
  webp: 'image/webp',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
  '3gp': 'video/3gpp',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  wav: 'audio/wav',
  webm: 'video/webm',
  pdf: 'application/pdf',
  txt: 'text/plain',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xls: 'application/vnd.ms-excel',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
}

export const extensionOf = (name: string): string => /\.([^./]+)$/.exec(name)?.[1] ?? ''
export const mimeTypeOfExtension = (ext: string): string => TYPES[ext.toLowerCase()] ?? ''
/**
 * Returns the MIME type without parameters such as the charset. If a server has sent several types, returns the first.
 */
const firstOf = (type: string): string => type.split(/[,;]/)[0]!.trim().toLowerCase()
export const extensionOfMimeType = (type: string): string => {
  const first = firstOf(type)
  return Object.keys(TYPES).find((ext) => TYPES[ext] === first) ?? ''
}

/**
 * Returns the type with which the browser may open a file in a new window; '' if it may not open the file. HTML is
 * never opened, because its scripts would run with the rights of the app.
 */
export function toViewableMimeType(type: string): string {
  const first = firstOf(type)
  if (first === 'text/plain') return first + (/^[^,]*?(;\s*charset=[\w-]+)/i.exec(type)?.[1] ?? '')
  return first === 'application/pdf' || /^(audio|video)\/[\w.+-]+$/.test(first) ? first : ''
}
