/** Groups neighbouring items for which `isGrouped` holds. Every other item is a group of its own. The order stays. */
export const groupNeighbours = <T>(items: T[], isGrouped: (item: T) => unknown): T[][] =>
  items.reduce<T[][]>((groups, item) => {
    const last = groups.at(-1)
    if (last && isGrouped(last[0]!) && isGrouped(item)) last.push(item)
    else groups.push([item])
    return groups
  }, [])
