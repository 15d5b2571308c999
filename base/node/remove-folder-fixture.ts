import { rm } from 'node:fs/promises';

/** A program that has just ended, or that looks after the folder, may still be writing there. */
export const removeFolder = (path: string): Promise<void> =>
  rm(path, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
