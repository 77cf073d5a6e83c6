/** A list in order, with neighbours that belong together in one part. */
export const runsOf = <T>(items: T[], belongs: (item: T) => unknown): T[][] =>
  items.reduce<T[][]>((runs, item) => {
    const last = runs.at(-1)
    if (last && belongs(last[0]!) && belongs(item)) last.push(item)
    else runs.push([item])
    return runs
  }, [])
