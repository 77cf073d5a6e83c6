/* Choosers that refuse what cannot be used, and say why. */
import { within } from '@/core/within'
import { files } from '@/platform/files'
import type { LocalFile, Messages } from '@/platform/types'

const VIDEO_SECONDS = 60

type Teller = Pick<Messages, 'toast' | 'loading'>

/** An empty file comes from a full card or a picture still on its way from the cloud. */
function notEmpty(page: Teller, chosen: LocalFile[]): LocalFile[] {
  const empty = chosen.find((f) => f.size === 0)
  if (empty) page.toast(`文件是空的，请重新选择：${empty.name}`)
  return chosen.filter((f) => f.size > 0)
}

/** Shrunk, unless they stay on the phone as they are. */
export const pickImages = async (page: Teller, max: number, compressed = true, from?: 'camera' | 'album') =>
  notEmpty(page, await files.images({ max, compressed, from }))

async function secondsOf(video: LocalFile): Promise<number> {
  const el = document.createElement('video')
  el.preload = 'metadata'
  el.src = await files.url(video.path)
  return new Promise((done) => {
    el.onloadedmetadata = () => done(el.duration)
    el.onerror = () => done(0) // a format this browser cannot play may still be of use elsewhere
  })
}

export async function pickVideo(page: Teller): Promise<LocalFile[]> {
  const [video] = notEmpty(page, await files.video())
  if (!video) return []
  const done = page.loading('加载中...', true)
  const seconds = (await within(5000, secondsOf(video)).finally(done)) ?? 0
  if (Number.isFinite(seconds) && seconds >= VIDEO_SECONDS + 1) {
    page.toast(`视频不能超过${VIDEO_SECONDS}秒`)
    return []
  }
  return [video]
}
