/* Reads, uploads and deletes the attached files of a record on the media server. */
import { isObj } from '@/map/web/common'
import { mapSettings } from '@/map/web/settings'
import { uploadFile } from '@/components/m-video/mediaServer'
import { files } from '@/platform/files'
import type { LocalFile, Row } from '@/platform/types'
import { sendRequest, showToast } from '../host'

export interface MediaItem extends Row {
  /** Code of the category to which the file belongs. */
  pId?: string
  id: string
  /** Key of the link between the file and the record. Missing if the file is not linked yet. */
  businessID?: string
  name?: string
  /** Extension with a dot, such as ".png". */
  ExtName?: string
  FILENAME?: string
  PATH?: string
  Thumbnail?: string
}
type Progress = (percent?: number, phase?: 'start') => void
/** The outcome that `$mediaUpload` reports if the user chooses no file. Other outcomes: `true` success, `false` failure. */
export const CANCELLED = 99
type Done = (outcome: boolean | typeof CANCELLED, item?: MediaItem) => void
/** Pages outside this repository call such functions, so the parameters can't change. */
type Add = (
  moduleId: string,
  typeCode: string,
  typeName: string,
  key: string,
  progress: Progress,
  done: Done,
  /** If `true`, only uploads the file. The caller links it to the record later, with `updateFileLinks`. */
  later?: boolean,
) => Promise<void>

export interface MediaChanges {
  /** Files to link to the record, each as "CATEGORY#FILE,": the code of its category and the key of the file. */
  addData: string
  /** Keys of the links to delete, each followed by a comma. */
  deleteData: string
  moduleID: string
  belongObjectGuid: string
}
export async function updateFileLinks(changes: MediaChanges): Promise<boolean> {
  const url = `${mapSettings.mediaUrl}/MultimediaWebsite/api/MultMedia/UpdateMediaInfo`
  const reply = await sendRequest({ url, method: 'POST', data: changes })
  return reply !== undefined && reply !== false && !(isObj(reply) && reply.Success === false)
}

/** Uploads a file, and links it to the record unless `link` is missing. `undefined`: one of the two failed. */
async function uploadAndLink(
  file: LocalFile,
  typeCode: string,
  progress: Progress,
  link?: Pick<MediaChanges, 'moduleID' | 'belongObjectGuid'>,
): Promise<MediaItem | undefined> {
  const { key } = await uploadFile(file, typeCode, (percent) => progress(percent))
  if (!key) return undefined
  if (link && !(await updateFileLinks({ addData: `${typeCode}#${key},`, deleteData: '', ...link }))) return undefined
  const [SAVEPATH, Thumbnail] = await Promise.all([files.url(file.path), files.thumbnail(file.path)])
  return { id: key, pId: typeCode, name: file.name, ExtName: `.${file.ext}`, SAVEPATH, Thumbnail }
}

/**
 * Returns a function that lets the user choose a file and uploads it. `reportsCancel`: whether the function calls `done`
 * if the user chooses no file.
 */
const createAdd =
  (choose: () => Promise<LocalFile[]>, reportsCancel: boolean): Add =>
  async (moduleId, typeCode, _typeName, key, progress, done, later) => {
    const [file] = await choose()
    if (!file) {
      if (reportsCancel) done(CANCELLED)
      return
    }
    progress(0, 'start')
    const link = later ? undefined : { moduleID: moduleId, belongObjectGuid: key }
    const item = await uploadAndLink(file, typeCode, progress, link)
    if (item) done(true, item)
    else done(false)
  }
const choosePicture = (from: 'album' | 'camera') => files.images({ max: 1, compressed: true, from })

export const $mediaUpload = {
  async getMultimediaList(moduleId: string, key: string, done: (items?: MediaItem[]) => void) {
    const items = await sendRequest({
      url: `${mapSettings.mediaUrl}/api/MultMedia/FindMedInfoList`,
      method: 'POST',
      data: { moduleId, belongObjectGuid: key },
    })
    done(Array.isArray(items) ? items : undefined)
  },
  /** Deletes the link between a file and its record. Calls `done` only after a success. */
  async delMultimediaRelates([businessID]: string[], done: () => void) {
    const url = `${mapSettings.mediaUrl}/api/MultMedia/RemoveFileInfo?id=${encodeURIComponent(businessID!)}`
    if ((await sendRequest({ url, method: 'POST', data: {} })) === 0) done()
    else showToast('删除失败！')
  },
  getAlbumPic: createAdd(() => choosePicture('album'), true),
  getCameraPic: createAdd(() => choosePicture('camera'), true),
  getAlbumVideo: createAdd(() => files.video(), true),
  getCameraVideo: createAdd(() => files.video('camera'), true),
  getFile: createAdd(() => files.any(), false),
}

/**
 * The sources from which the user can add a file. For each source: the function of `$mediaUpload` and the type of file
 * (2 picture, 3 video, 4 other).
 */
export const FILE_SOURCES = {
  相册: ['getAlbumPic', 2],
  拍照: ['getCameraPic', 2],
  视频: ['getAlbumVideo', 3],
  摄像: ['getCameraVideo', 3],
  文件: ['getFile', 4],
} as const
export type Source = keyof typeof FILE_SOURCES
const SOURCES_BY_TYPE: Record<string, Source[]> = {
  documentType: ['文件'],
  imageType: ['相册', '拍照'],
  media: ['相册', '拍照', '视频', '摄像'],
}
/** Returns the sources for a category. `typestr`: its type; a category of another type accepts files from all sources. */
export const sourcesOf = (typestr: string): Source[] =>
  SOURCES_BY_TYPE[typestr] ?? (Object.keys(FILE_SOURCES) as Source[])
