/** Returns the index of the slot that starts nearest to a position, or the lower one of two that are equally near. */
export function findNearestSlot(slots: readonly number[], position: number): number {
  let nearest = 0;
  slots.forEach((start, index) => {
    const best = slots[nearest] ?? start;
    if (Math.abs(start - position) < Math.abs(best - position)) nearest = index;
  });
  return nearest;
}

export function moveItem<T>(items: readonly T[], from: number, to: number): T[] {
  const order = [...items];
  order.splice(to, 0, ...order.splice(from, 1));
  return order;
}
