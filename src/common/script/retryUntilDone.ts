const PAUSES = [5, 20, 60, 300].map((seconds) => seconds * 1000)

/**
 * Returns functions that start `run` and repeat it, with growing pauses, until it returns 'done'. Only one run is
 * active at a time.
 */
export function createRetrier(run: (tries: number) => Promise<'done' | 'left'>) {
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
    /** Runs once more after the active run, for work that was added meanwhile. */
    next: () => (running ?? Promise.resolve()).then(() => start()),
  }
}
