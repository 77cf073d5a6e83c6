/** What it is given runs one after the other, whatever becomes of the one before. */
export function makeQueue() {
  let last: Promise<unknown> = Promise.resolve()
  return <T>(act: () => T | Promise<T>): Promise<T> => {
    const done = last.then(act)
    last = done.catch(() => undefined)
    return done
  }
}
