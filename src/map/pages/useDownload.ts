/* Runs the download of map tiles: progress, stopping, and the message at its end. */
import { onMounted, onUnmounted, ref } from 'vue'
import type { OverlayBridge } from '../overlayPage'
import { downloadSet, type DownloadProgress, type DownloadJob } from '../tiles/download'

type DownloadSettings = Omit<DownloadJob, 'files' | 'isStopped' | 'onProgress'>

export interface DownloadResult {
  /** Message for the user. */
  text: string
  /** Whether no tile is missing. */
  isComplete: boolean
}

export function useDownload({ device, files, overlay }: Pick<OverlayBridge, 'device' | 'files' | 'overlay'>) {
  /** Set only while a download is running. */
  const progress = ref<DownloadProgress>()
  let cleanUp: (() => void) | undefined
  const cleanUpOnLeave = () => cleanUp?.()
  onMounted(() => addEventListener('pagehide', cleanUpOnLeave))
  onUnmounted(() => removeEventListener('pagehide', cleanUpOnLeave))

  /** `undefined`: the user stopped the download. */
  async function run(all: number, settings: DownloadSettings): Promise<DownloadResult | undefined> {
    let stopped = false
    progress.value = { percent: 0, done: 0, all, missing: 0 }
    const allowSleep = device.awake()
    // The first back press stops the download, the next one leaves the page.
    const releaseBack = overlay(() => (stopped = true), false)
    cleanUp = () => {
      allowSleep()
      releaseBack()
    }
    // Without persistent storage the browser may delete the tiles when the phone runs out of space.
    void navigator.storage.persist?.()
    try {
      const { missing } = await downloadSet({
        ...settings,
        files,
        isStopped: () => stopped,
        onProgress: (now) => (progress.value = now),
      })
      if (stopped) return undefined
      return {
        text: missing ? `有 ${missing} 张瓦片没有下载成功，再次下载可以补上` : '下载成功！',
        isComplete: !missing,
      }
    } catch (error) {
      // An error that the app's own window throws is not an `Error` of this frame.
      return { text: (error as Partial<Error>).message || String(error), isComplete: false }
    } finally {
      cleanUp()
      cleanUp = undefined
      progress.value = undefined
    }
  }
  return { progress, run }
}
