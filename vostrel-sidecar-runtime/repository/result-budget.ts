/** Less than what the largest answer of a provider may have. */
const RESULT_BUDGET_BYTES = 770_048;

export const sizeOf = (value: unknown): number => Buffer.byteLength(JSON.stringify(value));

/** The first of the values that fit together, beside what the result holds already. */
export function boundedItems<Item>(
  values: readonly Item[],
  reserved = 0,
): { items: Item[]; truncated: boolean } {
  let total = reserved;
  const end = values.findIndex((value) => {
    total += sizeOf(value) + 1;
    return total > RESULT_BUDGET_BYTES;
  });
  return end < 0
    ? { items: [...values], truncated: false }
    : { items: values.slice(0, end), truncated: true };
}

/** The longest beginning of the text that fits, which a longer one never does. */
export function longestBeginning(text: string, fits: (beginning: string) => boolean): string {
  if (fits(text)) return text;
  let [low, high] = [0, text.length];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(text.slice(0, middle))) low = middle;
    else high = middle - 1;
  }
  // The cut must not go through a character.
  if (/[\uD800-\uDBFF]/.test(text.charAt(low - 1))) low -= 1;
  return text.slice(0, low);
}

export function boundedPatch(text: string): { patch: string; truncated: boolean } {
  const patch = longestBeginning(text, (beginning) => sizeOf(beginning) <= RESULT_BUDGET_BYTES);
  return { patch, truncated: patch !== text };
}
