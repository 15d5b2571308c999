import { createHash } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/**
 * Returns the path of the marker file next to a folder that is being downloaded. The file remains if the download is
 * interrupted.
 */
export function getUnfinishedDownloadMarkerPath(destination: string): string {
  const name = createHash('sha256').update(basename(destination).toLowerCase()).digest('hex');
  return join(dirname(destination), `.vostrel-checkout-${name}.incomplete`);
}

/** Creates the marker file. Throws "EEXIST" if there is one from an earlier download. */
export const createUnfinishedDownloadMarker = (markerPath: string): Promise<void> =>
  writeFile(markerPath, 'Shared project clone in progress or interrupted.\n', { flag: 'wx' });

/**
 * Deletes the marker file. Returns the error if that fails, and null otherwise. Doesn't throw, because the download
 * itself has succeeded.
 */
export async function tryDeleteDownloadMarker(markerPath: string): Promise<unknown> {
  try {
    await rm(markerPath, { force: true });
    return null;
  } catch (error) {
    return error;
  }
}
