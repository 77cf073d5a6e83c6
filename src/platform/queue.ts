/**
 * Returns a function that runs actions one after the other. A failed action doesn't stop the queue. After `timeoutMs`
 * the next action starts, even if the current action has not ended.
 */
export function makeQueue(timeoutMs?: number) {
  let last: Promise<unknown> = Promise.resolve()
  return <T>(act: () => T | Promise<T>): Promise<T> => {
    const done = last.then(act)
    // The timeout begins when the action starts, not when it is added to the queue.
    const timeout = timeoutMs && last.then(() => new Promise((next) => setTimeout(next, timeoutMs)))
    last = (timeout ? Promise.race([done, timeout]) : done).catch(() => undefined)
    return done
  }
}
