/** Epoch milliseconds of a written time, or null for none that can be read. */
export function epochOf(time: string | null | undefined): number | null {
  const epoch = Date.parse(time ?? '');
  return Number.isNaN(epoch) ? null : epoch;
}
