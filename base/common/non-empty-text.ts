/** A text that says something, or null for all else that an answer or a file may hold. */
export const nonEmptyText = (value: unknown): string | null =>
  typeof value === 'string' && value ? value : null;
