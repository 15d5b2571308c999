function* entriesOf<Item>(items: readonly Item[]) {
  yield* items.entries();
}

/**
 * Runs an operation for each item, but only `maxConcurrency` of them at the same time. Returns the results in the order
 * of the items. After a failure, no more operations are started.
 */
export async function mapWithConcurrency<Item, Result>(
  maxConcurrency: number,
  items: readonly Item[],
  processItem: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  // All workers take their items from this generator. If a worker fails, its `for` loop closes the generator, so that
  // the other workers stop too. With an array's own iterator, they would continue.
  const remaining = entriesOf(items);
  const worker = async () => {
    for (const [index, item] of remaining) results[index] = await processItem(item);
  };
  await Promise.all(Array.from({ length: maxConcurrency }, worker));
  return results;
}
