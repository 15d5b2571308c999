/** The size limit for a result, which is lower than the limit for a response from a git host. */
const RESULT_BUDGET_BYTES = 770_048;

export const getJsonSize = (value: unknown): number => Buffer.byteLength(JSON.stringify(value));

/**
 * Returns as many values as fit into a result, starting with the first one. `reserved` is the size of the result's
 * other data.
 */
export function boundedItems<Item>(
  values: readonly Item[],
  reserved = 0,
): { items: Item[]; truncated: boolean } {
  let total = reserved;
  const end = values.findIndex((value) => {
    total += getJsonSize(value) + 1;
    return total > RESULT_BUDGET_BYTES;
  });
  return end < 0
    ? { items: [...values], truncated: false }
    : { items: values.slice(0, end), truncated: true };
}

/**
 * Returns the longest beginning of the text for which `fits` returns true. If it does so for a text, it must do so for
 * all shorter ones.
 */
export function findLongestPrefix(text: string, fits: (beginning: string) => boolean): string {
  if (fits(text)) return text;
  let [low, high] = [0, text.length];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(text.slice(0, middle))) low = middle;
    else high = middle - 1;
  }
  // Removes the first half of a surrogate pair at the end, which would be an invalid character.
  if (/[\uD800-\uDBFF]/.test(text.charAt(low - 1))) low -= 1;
  return text.slice(0, low);
}

export function boundedPatch(text: string): { patch: string; truncated: boolean } {
  const patch = findLongestPrefix(
    text,
    (beginning) => getJsonSize(beginning) <= RESULT_BUDGET_BYTES,
  );
  return { patch, truncated: patch !== text };
}
