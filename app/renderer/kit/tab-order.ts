/**
 * Returns the index of the slot whose start is nearest to a position. If two slots are equally near, returns the lower
 * index.
 */
export function findNearestSlotIndex(slots: readonly number[], position: number): number {
  let nearest = 0;
  slots.forEach((start, index) => {
    const nearestStart = slots[nearest] ?? start;
    if (Math.abs(start - position) < Math.abs(nearestStart - position)) nearest = index;
  });
  return nearest;
}

export function moveItem<T>(items: readonly T[], from: number, to: number): T[] {
  const order = [...items];
  order.splice(to, 0, ...order.splice(from, 1));
  return order;
}
