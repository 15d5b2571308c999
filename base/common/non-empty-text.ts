/** A text that says something, or null for all else that an answer or a file may hold. */
export const nonEmptyText = (value: unknown): string | null =>
  typeof value === 'string' && value ? value : null;

/** True for a text with more than blanks. */
export const hasText = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '';
