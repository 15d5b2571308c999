/** "1 file", "2 files". */
export const counted = (count: number, word: string): string =>
  `${count.toLocaleString()} ${word}${count === 1 ? '' : 's'}`;

/** "50+" where these are not all. */
export const countOf = (items: readonly unknown[], hasMore: boolean): string =>
  `${items.length}${hasMore ? '+' : ''}`;
