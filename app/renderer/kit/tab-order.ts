/**
 * Returns the index of the slot whose start is nearest to a position. If two slots are equally near, returns the lower
 * index.
 */
export function findIndexOfNearestPosition(
  positions: readonly number[],
  targetPosition: number,
): number {
  let nearest = 0;
  positions.forEach((start, index) => {
    const nearestStart = positions[nearest] ?? start;
    if (Math.abs(start - targetPosition) < Math.abs(nearestStart - targetPosition)) nearest = index;
  });
  return nearest;
}

export function moveItem<T>(items: readonly T[], from: number, to: number): T[] {
  const order = [...items];
  order.splice(to, 0, ...order.splice(from, 1));
  return order;
}
