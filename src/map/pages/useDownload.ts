/* The run that fetches tiles onto the phone: how far it is, how it is stopped, and what is said at its end. */
import { onMounted, onUnmounted, ref } from 'vue'
import type { OverBridge } from '../over'
import { downloadSet, type Progress, type Run } from '../tiles/download'

type Wanted = Omit<Run, 'files' | 'isStopped' | 'onProgress'>

export function useDownload({ device, files, overlay }: Pick<OverBridge, 'device' | 'files' | 'overlay'>) {
  /** Only while a run is under way. */
  const progress = ref<Progress>()
  let ended: (() => void) | undefined
  const leave = () => ended?.()
  onMounted(() => addEventListener('pagehide', leave))
  onUnmounted(() => removeEventListener('pagehide', leave))

  /** Resolves with what the person should read; undefined: the person has stopped it. */
  async function run(all: number, wanted: Wanted): Promise<string | undefined> {
    let stopped = false
    progress.value = { percent: 0, done: 0, all, missing: 0 }
    const sleep = device.awake()
    // The first back press ends the run, the next one leaves.
    const unguard = overlay(() => (stopped = true))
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
      return missing ? `有 ${missing} 张瓦片没有下载成功，再次下载可以补上` : '下载成功！'
    } catch (error) {
      return error instanceof Error ? error.message : String(error)
    } finally {
      ended()
      ended = undefined
      progress.value = undefined
    }
  }
  return { progress, run }
}
