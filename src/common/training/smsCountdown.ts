import { onScopeDispose, ref } from 'vue'

const FULL_TIME = 60

/** Countdown for the button "获取验证码", which is disabled for a minute after the user requested a code. */
export function useSmsCountdown() {
  const secondsLeft = ref(FULL_TIME)
  let timer: ReturnType<typeof setInterval>
  const stop = () => {
    clearInterval(timer)
    secondsLeft.value = FULL_TIME
  }
  onScopeDispose(stop)
  return {
    /** Seconds left; 60 while no countdown runs. */
    secondsLeft,
    start() {
      stop()
      secondsLeft.value = FULL_TIME - 1
      timer = setInterval(() => (secondsLeft.value === 0 ? stop() : secondsLeft.value--), 1000)
    },
    /**
     * Ends the countdown. Call it when a request was refused, so that the user can request a code again immediately.
     */
    stop,
  }
}
