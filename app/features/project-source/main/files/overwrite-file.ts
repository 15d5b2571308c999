import type { FileHandle } from 'node:fs/promises';
import { readFirstBytes } from '../../../../../base/node/read-first-bytes';

async function writeAt(handle: FileHandle, bytes: Uint8Array, start: number): Promise<void> {
  let written = 0;
  while (written < bytes.length) {
    const remainingBytes = bytes.length - written;
    const { bytesWritten } = await handle.write(bytes, written, remainingBytes, start + written);
    if (bytesWritten === 0) throw new Error('The new text could not be saved to the file.');
    written += bytesWritten;
  }
}

/**
 * Replaces the content of an open file, without replacing the file itself. The file is only shortened once all of the
 * new content is written. If writing fails, the old content is restored.
 */
export async function overwriteOpenedFile(
  { handle }: { handle: FileHandle },
  content: string | Uint8Array,
): Promise<void> {
  const bytes = Buffer.from(content as string);
  const { size } = await handle.stat();
  const replaced = await readFirstBytes(handle, Math.min(size, bytes.length));
  try {
    // Writes the part beyond the old end first. If the disk is full, this fails before any old bytes are overwritten.
    await writeAt(handle, bytes.subarray(size), size);
    await writeAt(handle, bytes.subarray(0, size), 0);
    await handle.truncate(bytes.length);
    await handle.sync();
  } catch (error) {
    await writeAt(handle, replaced, 0);
    await handle.truncate(size);
    throw error;
  }
}
