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
/** `true`: success, `false`: failure, 99: the user cancelled. */
type Done = (outcome: boolean | 99, item?: MediaItem) => void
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

/**
 * Returns a function that lets the user choose a file and uploads it. If the user cancels, the function calls `done`
 * with `cancelOutcome`, or does not call `done` if `cancelOutcome` is missing.
 */
const makeAdd =
  (choose: () => Promise<LocalFile[]>, cancelOutcome?: 99): Add =>
  async (moduleId, typeCode, _typeName, key, progress, done, later) => {
    const [file] = await choose()
    if (!file) return cancelOutcome && done(cancelOutcome)
    progress(0, 'start')
    const uploaded = await uploadFile(file, typeCode, (percent) => progress(percent))
    if (!uploaded.key) return done(false)
    const link = { addData: `${typeCode}#${uploaded.key},`, deleteData: '', moduleID: moduleId, belongObjectGuid: key }
    if (!later && !(await updateFileLinks(link))) return done(false)
    const ExtName = `.${file.ext}`
    const [SAVEPATH, Thumbnail] = await Promise.all([files.url(file.path), files.thumbnail(file.path)])
    done(true, { id: uploaded.key, pId: typeCode, name: file.name, ExtName, SAVEPATH, Thumbnail })
  }
const picture = (from: 'album' | 'camera') => makeAdd(() => files.images({ max: 1, compressed: true, from }), 99)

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
  getAlbumPic: picture('album'),
  getCameraPic: picture('camera'),
  getAlbumVideo: makeAdd(() => files.video(), 99),
  getCameraVideo: makeAdd(() => files.video('camera'), 99),
  getFile: makeAdd(() => files.any()),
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
const ALL_SOURCES = Object.keys(FILE_SOURCES) as Source[]
export const sourcesOf = (typestr: string): Source[] =>
  ({ documentType: ALL_SOURCES.slice(4), imageType: ALL_SOURCES.slice(0, 2), media: ALL_SOURCES.slice(0, 4) })[
    typestr
  ] ?? ALL_SOURCES
