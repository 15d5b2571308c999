import { mkdir } from 'node:fs/promises';

/** Makes a folder, and those above it. Of a full disk Node.js says then that there is no such folder. */
export async function makeFolder(path: string): Promise<void> {
  const answer = mkdir(path, { recursive: true });
  await answer.catch(async (error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT' || !error.path) throw error;
    await mkdir(error.path);
    await makeFolder(path);
  });
}
