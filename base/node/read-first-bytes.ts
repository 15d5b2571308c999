import type { FileHandle } from 'node:fs/promises';

/** Reads the first `length` bytes of a file, or the whole file if it is shorter. */
export async function readFirstBytes(file: FileHandle, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length);
  let size = 0;
  while (size < length) {
    const { bytesRead } = await file.read(bytes, size, length - size, size);
    if (bytesRead === 0) break;
    size += bytesRead;
  }
  return bytes.subarray(0, size);
}
