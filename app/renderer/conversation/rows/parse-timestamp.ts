/** Converts a date string to milliseconds since 1970, or returns null if it is missing or invalid. */
export function parseTimestamp(time: string | null | undefined): number | null {
  const epoch = Date.parse(time ?? '');
  return Number.isNaN(epoch) ? null : epoch;
}
