/* The run that fetches tiles onto the phone: how far it is, how it is stopped, and what is said at its end. */
import { onMounted, onUnmounted, ref } from 'vue'
import type { OverBridge } from '../over'
import { downloadSet, type Progress, type Run } from '../tiles/download'

type Wanted = Omit<Run, 'files' | 'isStopped' | 'onProgress'>

export interface Ended {
  /** For the person to read. */
  text: string
  /** Nothing is missing. */
  whole: boolean
}

export function useDownload({ device, files, overlay }: Pick<OverBridge, 'device' | 'files' | 'overlay'>) {
  /** Only while a run is under way. */
  const progress = ref<Progress>()
  let ended: (() => void) | undefined
  const leave = () => ended?.()
  onMounted(() => addEventListener('pagehide', leave))
  onUnmounted(() => removeEventListener('pagehide', leave))

  /** Undefined: the person has stopped it. */
  async function run(all: number, wanted: Wanted): Promise<Ended | undefined> {
    let stopped = false
    progress.value = { percent: 0, done: 0, all, missing: 0 }
    const sleep = device.awake()
    // The first back press ends the run, the next one leaves.
    const unguard = overlay(() => (stopped = true), false)
    ended = () => {
      sleep()
      unguard()
    }
    // Otherwise the browser may clear the store when the phone runs short.
    void navigator.storage.persist?.()
    try {
      const { missing } = await downloadSet({
        ...wanted,
        files,
        isStopped: () => stopped,
        onProgress: (now) => (progress.value = now),
      })
      if (stopped) return undefined
      return { text: missing ? `有 ${missing} 张瓦片没有下载成功，再次下载可以补上` : '下载成功！', whole: !missing }
    } catch (error) {
      // Thrown by the app, it is no Error of this window.
      return { text: (error as Partial<Error>).message || String(error), whole: false }
    } finally {
      ended()
      ended = undefined
      progress.value = undefined
    }
  }
  return { progress, run }
}
