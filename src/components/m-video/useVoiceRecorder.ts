/* Records the voice of the user while they hold a button. */
import { ref } from 'vue'
import { device } from '@/platform/device'
import type { LocalFile } from '@/platform/types'

interface Panel {
  /** Allowed length of a recording, in seconds. */
  limits: { readonly minTime: number; readonly maxTime: number }
  isOpen(): boolean
  showMessage(text: string): void
  onRecorded(recording: LocalFile): void
}

export function useVoiceRecorder({ limits, isOpen, showMessage, onRecorded }: Panel) {
  const state = ref<'idle' | 'opening' | 'recording'>('idle')
  /** Length of the recording. */
  const seconds = ref(0)
  let recorder: Awaited<ReturnType<typeof device.record>>
  let startTime = 0
  let timer: ReturnType<typeof setInterval> | undefined
  /** Whether the user holds the button. */
  let isHeld = false
  const secondsSinceStart = () => Math.min(limits.maxTime, (Date.now() - startTime) / 1000)

  async function start() {
    isHeld = true
    if (state.value !== 'idle') return
    state.value = 'opening'
    recorder = await device.record(limits.maxTime)
    if (!recorder) {
      state.value = 'idle'
      showMessage('无法录音，请在系统设置中允许使用麦克风')
      return
    }
    state.value = 'recording'
    startTime = Date.now()
    seconds.value = 0
    timer = setInterval(() => {
      seconds.value = secondsSinceStart()
      if (seconds.value >= limits.maxTime) void stop()
    }, 100)
    // Stop at once if the user has released the button while the phone asked for access to the microphone.
    if (!isHeld || !isOpen()) await stop()
  }

  async function stop() {
    isHeld = false
    if (state.value !== 'recording') return
    state.value = 'idle'
    clearInterval(timer)
    const length = secondsSinceStart()
    const recording = await recorder!.stop()
    if (length < limits.minTime) {
      seconds.value = 0
      if (isOpen()) showMessage('录音时间太短，请按住按钮说话')
      return
    }
    seconds.value = length
    onRecorded(recording)
  }

  return { state, seconds, start, stop }
}
