/* The files of one record on the media server, as the web pages' attachment components speak of them. */
import { isObj } from '@/map/web/common'
import { mapSettings } from '@/map/web/settings'
import { uploadFile } from '@/components/m-video/mediaServer'
import { files } from '@/platform/files'
import type { LocalFile, Row } from '@/platform/types'
import { ask, notice } from '../host'

export interface MediaItem extends Row {
  /** Its category. */
  pId?: string
  id: string
  /** Of its link to the record; missing while there is none. */
  businessID?: string
  name?: string
  /** With its dot. */
  ExtName?: string
  FILENAME?: string
  PATH?: string
  Thumbnail?: string
}
type Progress = (percent?: number, phase?: 'start') => void
/** 99: the person backed out. */
type Done = (outcome: boolean | 99, item?: MediaItem) => void
type Add = (
  moduleId: string,
  typeCode: string,
  typeName: string,
  key: string,
  progress: Progress,
  done: Done,
  /** The file waits for `saveChanges`. */
  later?: boolean,
) => Promise<void>

export interface Changes {
  /** "category#file," for each. */
  addData: string
  /** Keys of links, each followed by ",". */
  deleteData: string
  moduleID: string
  belongObjectGuid: string
}
export async function saveChanges(changes: Changes): Promise<boolean> {
  const url = `${mapSettings.mediaUrl}/MultimediaWebsite/api/MultMedia/UpdateMediaInfo`
  const reply = await ask({ url, method: 'POST', data: changes })
  return reply !== undefined && reply !== false && !(isObj(reply) && reply.Success === false)
}

/** `leaving` says what backing out of the chooser tells. */
const adding =
  (choose: () => Promise<LocalFile[]>, leaving?: 99): Add =>
  async (moduleId, typeCode, _typeName, key, progress, done, later) => {
    const [file] = await choose()
    if (!file) return leaving && done(leaving)
    progress(0, 'start')
    const sent = await uploadFile(file, typeCode, (percent) => progress(percent))
    if (!sent.key) return done(false)
    const link = { addData: `${typeCode}#${sent.key},`, deleteData: '', moduleID: moduleId, belongObjectGuid: key }
    if (!later && !(await saveChanges(link))) return done(false)
    const ExtName = `.${file.ext}`
    const [SAVEPATH, Thumbnail] = await Promise.all([files.url(file.path), files.small(file.path)])
    done(true, { id: sent.key, pId: typeCode, name: file.name, ExtName, SAVEPATH, Thumbnail })
  }
const picture = (from: 'album' | 'camera') => adding(() => files.images({ max: 1, compressed: true, from }), 99)

export const $mediaUpload = {
  async getMultimediaList(moduleId: string, key: string, done: (items?: MediaItem[]) => void) {
    const items = await ask({
      url: `${mapSettings.mediaUrl}/api/MultMedia/FindMedInfoList`,
      method: 'POST',
      data: { moduleId, belongObjectGuid: key },
    })
    done(Array.isArray(items) ? items : undefined)
  },
  /** Told only once the link is gone. */
  async delMultimediaRelates([businessID]: string[], done: () => void) {
    const url = `${mapSettings.mediaUrl}/api/MultMedia/RemoveFileInfo?id=${encodeURIComponent(businessID!)}`
    if ((await ask({ url, method: 'POST', data: {} })) === 0) done()
    else notice('删除失败！')
  },
  getAlbumPic: picture('album'),
  getCameraPic: picture('camera'),
  getAlbumVideo: adding(() => files.video(), 99),
  getCameraVideo: adding(() => files.video('camera'), 99),
  getFile: adding(() => files.any()),
}

/** What the add dialogs offer: name, operation, kind of file (2 picture, 3 video, 4 any other). */
export const SOURCES = {
  相册: ['getAlbumPic', 2],
  拍照: ['getCameraPic', 2],
  视频: ['getAlbumVideo', 3],
  摄像: ['getCameraVideo', 3],
  文件: ['getFile', 4],
} as const
export type Source = keyof typeof SOURCES
const ALL = Object.keys(SOURCES) as Source[]
export const sourcesOf = (typestr: string): Source[] =>
  ({ documentType: ALL.slice(4), imageType: ALL.slice(0, 2), media: ALL.slice(0, 4) })[typestr] ?? ALL
