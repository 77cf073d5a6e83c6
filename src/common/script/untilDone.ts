const PAUSES = [5, 20, 60, 300].map((seconds) => seconds * 1000)

/** Work that waits on the phone: one run at a time, and others after growing pauses while `run` leaves something. */
export function untilDone(run: (tries: number) => Promise<'done' | 'left'>) {
  let running: Promise<void> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  async function once(tries: number): Promise<void> {
    clearTimeout(timer)
    if ((await run(tries)) === 'done') return
    timer = setTimeout(() => void start(tries + 1), PAUSES[Math.min(tries, PAUSES.length - 1)])
  }
  const start = (tries = 0) => (running ??= once(tries).finally(() => (running = undefined)))
  return {
    now: () => start(),
    /** For what has come while a run is under way. */
    next: () => (running ?? Promise.resolve()).then(() => start()),
  }
}
