/**
 * Boxes to tick. The form sends only the boxes that were changed in it, so people who tick different boxes on two PCs don't
 * undo each other's.
 */
export const ticksOf = <Id extends string>(boxes: readonly Id[], held: readonly Id[]): Record<Id, boolean> =>
  Object.fromEntries(boxes.map(id => [id, held.includes(id)])) as Record<Id, boolean>

export const withTicks = <Id extends string>(
  held: readonly Id[],
  changed: Partial<Readonly<Record<Id, boolean>>>,
): Id[] => {
  const ticked = (Object.keys(changed) as Id[]).filter(id => changed[id] && !held.includes(id))
  return [...held.filter(id => changed[id] !== false), ...ticked]
}
