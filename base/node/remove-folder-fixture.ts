import { rm } from 'node:fs/promises';

/**
 * Removes a folder after a test. Retries if that fails, because a program that has just ended, or one that watches
 * the folder, may still be writing there.
 */
export const removeFolderWithRetries = (path: string): Promise<void> =>
  rm(path, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
