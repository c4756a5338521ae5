/** One step down or up a list, round both its ends. */
export const cycleIndex = (index: number, count: number, down: boolean): number =>
  count === 0 ? 0 : (index + (down ? 1 : -1) + count) % count
