/** Returns the value if it is a string that isn't empty, or else null. */
export const getTextOrNull = (value: unknown): string | null =>
  typeof value === 'string' && value ? value : null;

/** Returns whether a value is a string with more than whitespace. */
export const hasText = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '';
