import { onScopeDispose, ref } from 'vue'

const IDLE = 60

/** The button "获取验证码": dead for a minute after a code was asked for. */
export function useSmsCountdown() {
  const left = ref(IDLE)
  let timer: ReturnType<typeof setInterval>
  const stop = () => {
    clearInterval(timer)
    left.value = IDLE
  }
  onScopeDispose(stop)
  return {
    /** 60 when idle. */
    left,
    start() {
      stop()
      left.value = IDLE - 1
      timer = setInterval(() => (left.value === 0 ? stop() : left.value--), 1000)
    },
    /** The code was refused: it may be asked for again at once. */
    stop,
  }
}
