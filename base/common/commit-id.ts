/** Returns whether a value is a complete commit ID, as git writes it. */
export const isCommitId = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{40}$/.test(value);
