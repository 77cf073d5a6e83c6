const PAUSES = [5, 20, 60, 300]
/**
 * Pauses for uploads of files. The last ones are long: on a line that breaks each time, photos and videos would otherwise
 * use up the user's mobile data.
 */
export const UPLOAD_PAUSES = [...PAUSES, 900, 1800]

/**
 * Returns functions that call `run`, and call it again after growing pauses until it returns 'done'. Only one call is
 * active at a time. `pauses`: in seconds. The last one is repeated.
 */
export function createRetrier(run: (tries: number) => Promise<'done' | 'left'>, pauses = PAUSES) {
  let running: Promise<void> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  async function once(tries: number): Promise<void> {
    clearTimeout(timer)
    if ((await run(tries)) === 'done') return
    timer = setTimeout(() => void start(tries + 1), 1000 * pauses[Math.min(tries, pauses.length - 1)]!)
  }
  const start = (tries = 0) => (running ??= once(tries).finally(() => (running = undefined)))
  return {
    runNow: () => start(),
    /** Calls `run` again after the active call has ended, for work that was added meanwhile. */
    runAgain: () => (running ?? Promise.resolve()).then(() => start()),
  }
}
