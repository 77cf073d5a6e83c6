/**
 * Groups neighbouring items for which `isGrouped` returns `true`. Each of the other items gets a group of its own. The
 * order of the items stays the same.
 */
export const groupNeighbours = <T>(items: T[], isGrouped: (item: T) => unknown): T[][] =>
  items.reduce<T[][]>((groups, item) => {
    const last = groups.at(-1)
    if (last && isGrouped(last[0]!) && isGrouped(item)) last.push(item)
    else groups.push([item])
    return groups
  }, [])
