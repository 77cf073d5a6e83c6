/* Runs the download of map tiles. Shows its progress, lets the user stop it, and returns the message for the user. */
import { onMounted, onUnmounted, ref } from 'vue'
import type { OverlayBridge } from '../overlayPage'
import { downloadMapSet, type DownloadProgress, type DownloadJob } from '../tiles/download'

type DownloadSettings = Omit<DownloadJob, 'files' | 'isStopped' | 'onProgress'>

export interface DownloadResult {
  /** Message for the user. */
  text: string
  /** Whether all map tiles were downloaded. */
  isComplete: boolean
}

export function useDownload({ device, files, overlay }: Pick<OverlayBridge, 'device' | 'files' | 'overlay'>) {
  /** Progress of the running download; `undefined` if no download is running. */
  const progress = ref<DownloadProgress>()
  let cleanUp: (() => void) | undefined
  const cleanUpOnLeave = () => cleanUp?.()
  onMounted(() => addEventListener('pagehide', cleanUpOnLeave))
  onUnmounted(() => removeEventListener('pagehide', cleanUpOnLeave))

  /** Downloads a map set. `all` is the number of its tiles. Returns `undefined` if the user stopped the download. */
  async function run(all: number, settings: DownloadSettings): Promise<DownloadResult | undefined> {
    let stopped = false
    progress.value = { percent: 0, done: 0, all, missing: 0 }
    const allowSleep = device.awake()
    // During a download, a back press only stops the download and does not close the page.
    const releaseBack = overlay(() => (stopped = true), false)
    cleanUp = () => {
      allowSleep()
      releaseBack()
    }
    // Request persistent storage. Otherwise the browser may delete the tiles when the phone runs out of space.
    void navigator.storage.persist?.()
    try {
      const { missing } = await downloadMapSet({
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
      // Don't use `instanceof Error`: an error from the window of the app has another `Error` class than this frame.
      return { text: (error as Partial<Error>).message || String(error), isComplete: false }
    } finally {
      cleanUp()
      cleanUp = undefined
      progress.value = undefined
    }
  }
  return { progress, run }
}
