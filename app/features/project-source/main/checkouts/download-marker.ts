import { createHash } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/** Beside a folder that is being downloaded; it stays when the download is cut short. */
export function downloadMarkerOf(destination: string): string {
  const name = createHash('sha256').update(basename(destination).toLowerCase()).digest('hex');
  return join(dirname(destination), `.vostrel-checkout-${name}.incomplete`);
}

/** Fails with "EEXIST" when there is one from before. */
export const createDownloadMarker = (marker: string): Promise<void> =>
  writeFile(marker, 'Shared project clone in progress or interrupted.\n', { flag: 'wx' });

/** What kept it from going away, if anything did. The download itself is not harmed by it. */
export async function clearDownloadMarker(marker: string): Promise<unknown> {
  try {
    await rm(marker, { force: true });
    return null;
  } catch (error) {
    return error;
  }
}
