function* placesOf<Item>(items: readonly Item[]) {
  yield* items.entries();
}

/**
 * The results in the order of the items, of which only so many are under way at a time. After a
 * failure no more are begun.
 */
export async function someAtOnce<Item, Result>(
  count: number,
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  // All workers share it, and a loop that fails closes it: a list's own entries would go on.
  const rest = placesOf(items);
  const worker = async () => {
    for (const [place, item] of rest) results[place] = await work(item);
  };
  await Promise.all(Array.from({ length: count }, worker));
  return results;
}
