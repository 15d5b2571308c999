import type { FileHandle } from 'node:fs/promises';
import { readFirstBytes } from '../../../../../base/node/read-first-bytes';

async function writeAt(handle: FileHandle, bytes: Uint8Array, start: number): Promise<void> {
  let written = 0;
  while (written < bytes.length) {
    const rest = bytes.length - written;
    const { bytesWritten } = await handle.write(bytes, written, rest, start + written);
    if (bytesWritten === 0) throw new Error('The file took no more of the text.');
    written += bytesWritten;
  }
}

/**
 * Gives an open file another content. It stays the same file, with its links, and gets shorter only
 * when all of the new text is in it. When a write fails, the old text is back.
 */
export async function overwriteOpenedFile(
  { handle }: { handle: FileHandle },
  content: string | Uint8Array,
): Promise<void> {
  const bytes = Buffer.from(content as string);
  const { size } = await handle.stat();
  const replaced = await readFirstBytes(handle, Math.min(size, bytes.length));
  try {
    // What needs more room comes first: a full disk shows before any old byte is gone.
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
