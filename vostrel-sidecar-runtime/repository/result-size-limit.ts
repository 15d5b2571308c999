/** The maximum size of the result of a repository operation, such as a list of pull requests. */
const RESULT_BUDGET_BYTES = 770_048;

export const getJsonSizeInBytes = (value: unknown): number =>
  Buffer.byteLength(JSON.stringify(value));

/**
 * Returns as many values as fit into a result, starting with the first one. `reserved` is the size of the result's
 * other data.
 */
export function boundedItems<Item>(
  values: readonly Item[],
  reserved = 0,
): { items: Item[]; truncated: boolean } {
  const items: Item[] = [];
  let totalSize = reserved;
  for (const value of values) {
    totalSize += getJsonSizeInBytes(value) + 1;
    if (totalSize > RESULT_BUDGET_BYTES) return { items, truncated: true };
    items.push(value);
  }
  return { items, truncated: false };
}

/**
 * Returns the longest prefix of the text that `fits` accepts. If `fits` accepts a text, it must also accept every
 * prefix of it.
 */
export function findLongestPrefix(text: string, fits: (beginning: string) => boolean): string {
  if (fits(text)) return text;
  let fittingLength = 0;
  let maxLength = text.length;
  while (fittingLength < maxLength) {
    const middle = Math.ceil((fittingLength + maxLength) / 2);
    if (fits(text.slice(0, middle))) fittingLength = middle;
    else maxLength = middle - 1;
  }
  // Removes the first half of a surrogate pair at the end, which would be an invalid character.
  const endsWithHalf = /[\uD800-\uDBFF]/.test(text.charAt(fittingLength - 1));
  return text.slice(0, endsWithHalf ? fittingLength - 1 : fittingLength);
}

export function boundedPatch(text: string): { patch: string; truncated: boolean } {
  const patch = findLongestPrefix(
    text,
    (beginning) => getJsonSizeInBytes(beginning) <= RESULT_BUDGET_BYTES,
  );
  return { patch, truncated: patch !== text };
}
