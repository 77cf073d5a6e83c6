/* Functions that let the user choose photos or a video. They refuse unusable files with a message. */
import { withTimeout } from '@/core/withTimeout'
import { files } from '@/platform/files'
import type { LocalFile, Messages } from '@/platform/types'

const VIDEO_SECONDS = 60

const SOURCES = { photos: '图片', video: '视频', recording: '录音' }
export type FileSource = keyof typeof SOURCES
/** Asks the user what to add. `undefined`: nothing. */
export async function askForSource(page: Pick<Messages, 'sheet'>, offered: FileSource[]) {
  const chosen = await page.sheet(
    offered.map((source) => SOURCES[source]),
    '选择上传类型',
  )
  return chosen === undefined ? undefined : offered[chosen]
}

type Notifier = Pick<Messages, 'toast' | 'loading'>

/**
 * Returns the chosen files without the empty and the unreadable ones. If there are any, a message names them. A file is
 * empty if the memory card is full, or if a cloud album has not downloaded the picture yet.
 */
async function refuseUnusable(page: Notifier, chosen: LocalFile[]): Promise<LocalFile[]> {
  // Block the page: a save at this moment would miss the files.
  const hideLoading = page.loading('加载中...', true)
  const contents = await Promise.all(chosen.map(({ path }) => files.read(path))).finally(hideLoading)
  const refused = chosen.filter((_, at) => !contents[at]?.size).map(({ name }) => name)
  const problem = contents.every(Boolean) ? '是空的' : '无法读取'
  // By default, a message with several long names would cover the photos for 20 seconds.
  if (refused.length) page.toast(`文件${problem}，请重新选择：${refused.join('、')}`, { ms: 6000 })
  return chosen.filter((_, at) => contents[at]?.size)
}

/**
 * `compressed`: false for photos that stay on the phone at their full size. `onChosen` is called when the user has
 * chosen photos, and the phone begins to prepare them.
 */
export const pickImages = async (
  page: Notifier,
  max: number,
  compressed = true,
  from?: 'camera' | 'album',
  onChosen?: () => void,
) => refuseUnusable(page, await files.images({ max, compressed, from, onChosen }))

async function secondsOf(video: LocalFile): Promise<number> {
  const el = document.createElement('video')
  el.preload = 'metadata'
  el.src = await files.url(video.path)
  return new Promise((done) => {
    el.onloadedmetadata = () => done(el.duration)
    el.onerror = () => done(0) // accept it: other devices may be able to play this format
  })
}

/** `onChosen`: see `pickImages`. */
export async function pickVideo(page: Notifier, onChosen = () => {}): Promise<LocalFile[]> {
  const chosen = await files.video()
  onChosen()
  const [video] = await refuseUnusable(page, chosen)
  if (!video) return []
  const hideLoading = page.loading('加载中...', true)
  const seconds = (await withTimeout(5000, secondsOf(video)).finally(hideLoading)) ?? 0
  if (Number.isFinite(seconds) && seconds >= VIDEO_SECONDS + 1) {
    page.toast(`视频不能超过${VIDEO_SECONDS}秒`)
    return []
  }
  return [video]
}
