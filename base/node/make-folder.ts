import { mkdir } from 'node:fs/promises';

/**
 * Creates a folder and its missing parent folders. If the disk is full, Node.js reports for a recursive `mkdir` that
 * the folder doesn't exist. This function reports the full disk instead.
 */
export async function makeFolder(path: string, mode = 0o777): Promise<void> {
  const creation = mkdir(path, { recursive: true, mode });
  await creation.catch(async (error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT' || !error.path) throw error;
    await mkdir(error.path, mode);
    await makeFolder(path, mode);
  });
}
