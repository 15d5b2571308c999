/** True for a record of whatever members; what they hold is not known yet. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** To take members out of whatever has come; empty for all but a record. */
export const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
