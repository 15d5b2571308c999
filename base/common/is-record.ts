/** Returns whether a value is an object, but not an array. The types of its properties are still unknown. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Returns the value if it is an object other than an array, or else an empty object. */
export const getRecordOrEmptyObject = (value: unknown): Record<string, unknown> =>
  isRecord(value) ? value : {};
