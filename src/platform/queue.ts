/**
 * Returns a function that runs the given actions one after the other, also after one has failed. After `timeoutMs` the
 * next action starts although the current one has not ended.
 */
export function makeQueue(timeoutMs?: number) {
  let last: Promise<unknown> = Promise.resolve()
  return <T>(act: () => T | Promise<T>): Promise<T> => {
    const done = last.then(act)
    // The time counts from the start of the action, not from its call.
    const timeout = timeoutMs && last.then(() => new Promise((next) => setTimeout(next, timeoutMs)))
    last = (timeout ? Promise.race([done, timeout]) : done).catch(() => undefined)
    return done
  }
}
