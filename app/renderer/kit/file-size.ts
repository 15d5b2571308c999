/**
 * Turns a byte count into a short label with 1024-based units, so 1536 becomes "1.5 KB".
 */
const KILOBYTE = 1024;
const MEGABYTE = KILOBYTE * KILOBYTE;

export function formatFileSize(bytes: number): string {
  if (bytes < KILOBYTE) return `${bytes} B`;
  return bytes < MEGABYTE
    ? `${(bytes / KILOBYTE).toFixed(1)} KB`
    : `${(bytes / MEGABYTE).toFixed(1)} MB`;
}
