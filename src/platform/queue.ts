/**
 * What it is given runs one after the other, whatever becomes of the one before. `patience`: one that takes longer, in
 * milliseconds, holds up the next no more.
 */
export function makeQueue(patience?: number) {
  let last: Promise<unknown> = Promise.resolve()
  return <T>(act: () => T | Promise<T>): Promise<T> => {
    const done = last.then(act)
    // Counted from its turn on.
    const over = patience && last.then(() => new Promise((next) => setTimeout(next, patience)))
    last = (over ? Promise.race([done, over]) : done).catch(() => undefined)
    return done
  }
}
