/*
 * Streams an archive into a file while counting and hashing its bytes, so the archive never has to
 * fit in memory. A failed download leaves the partial file behind for the caller to delete.
 */
import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { createSignalWithTimeout } from '../../../base/common/deadline';
import type { ProviderRuntime } from './runtime-manifest';

const TIMEOUT_MS = 15 * 60 * 1000;

/** Downloads an archive to a new file. Fails unless its size and checksum match the pinned ones. */
export async function downloadArchive(
  { url, size, sha256 }: ProviderRuntime['archive'],
  path: string,
  {
    fetch,
    signal,
    onReceived,
  }: { fetch: typeof globalThis.fetch; signal: AbortSignal; onReceived: (bytes: number) => void },
): Promise<void> {
  const response = await fetch(url, {
    signal: createSignalWithTimeout(signal, TIMEOUT_MS),
  });
  if (!response.ok || !response.body) {
    const status = `Download failed (${response.status}).`;
    throw new Error(`${status} Check your connection and retry.`);
  }
  // The flag "wx" makes this fail if the file already exists, and the mode lets only the owner
  // read and write it.
  const file = await open(path, 'wx', 0o600);
  const digest = createHash('sha256');
  let received = 0;
  try {
    // If this loop throws, leaving it also cancels the download.
    for await (const chunk of response.body) {
      received += chunk.length;
      // Checked before the chunk is written, so the file never grows beyond the pinned size.
      if (received > size) throw new Error('Runtime download exceeds pinned size');
      digest.update(chunk);
      // On an open file handle, writeFile continues at the current position, so each chunk is
      // appended.
      await file.writeFile(chunk);
      onReceived(received);
    }
  } finally {
    await file.close();
  }
  if (received !== size || digest.digest('hex') !== sha256) {
    throw new Error('Runtime download checksum mismatch. Retry to download a fresh copy.');
  }
}
