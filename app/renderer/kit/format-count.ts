/** Returns a count with its noun, such as "1 file" or "2 files". */
export const formatCount = (count: number, singularNoun: string): string =>
  `${count.toLocaleString()} ${singularNoun}${count === 1 ? '' : 's'}`;

/** Returns the number of items, with a plus sign if there are more, such as "50+". */
export const formatItemCount = (items: readonly unknown[], hasMore: boolean): string =>
  `${items.length}${hasMore ? '+' : ''}`;
