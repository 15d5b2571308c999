import { mkdir } from 'node:fs/promises';

/**
 * Makes a folder, and those above it, for all or for those whom the mode names. Of a full disk Node.js says then that
 * there is no such folder.
 */
export async function makeFolder(path: string, mode = 0o777): Promise<void> {
  const answer = mkdir(path, { recursive: true, mode });
  await answer.catch(async (error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT' || !error.path) throw error;
    await mkdir(error.path, mode);
    await makeFolder(path, mode);
  });
}
