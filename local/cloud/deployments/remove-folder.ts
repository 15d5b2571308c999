import { rm } from 'node:fs/promises';

/** An app may have locked what lies in it: then it stays, and keeps nothing else from going on. */
export const removeFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true }).catch((error) =>
    console.error('[deployments] a folder could not be removed', error),
  );
