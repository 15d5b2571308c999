/*
 * Reads the bytes of an allowed project file for previews and repeats the read after errors that
 * count as transient. Other errors reach the caller at once, without a log entry. The list of
 * delays sets both the waiting times and the number of attempts.
 */
import { setTimeout } from 'node:timers/promises';
import {
  getErrorCode,
  isTransientCode,
  MAX_PREVIEW_BYTES,
  PREVIEW_READ_RETRY_DELAYS_MS,
  readOpenedFileBytes,
  withAllowedProjectFile,
} from './allowed-file';
import type { AllowedRoot } from './allowed-roots';

export interface ReadProjectFile {
  data: Buffer;
  size: number;
  modifiedAt: number;
}

const readOnce = (filePath: string, allowedRoots: Iterable<AllowedRoot>) =>
  withAllowedProjectFile(filePath, allowedRoots, { maxBytes: MAX_PREVIEW_BYTES }, async (file) => {
    // The size is taken from the bytes that were read, so it matches `data` even if the file has
    // changed since its `stat`.
    const data = await readOpenedFileBytes(file);
    return { data, size: data.length, modifiedAt: file.stat.mtimeMs };
  });

/**
 * Reads a file, and tries again after temporary errors, for example while an editor or network drive blocks the file.
 * Each attempt checks the allowed roots again.
 */
export async function readProjectFileBytesWithRetry(
  filePath: string,
  getAllowedRoots: () => Iterable<AllowedRoot>,
  logger: Pick<Console, 'info' | 'warn'> = console,
  delays = PREVIEW_READ_RETRY_DELAYS_MS,
): Promise<ReadProjectFile> {
  // One attempt more than there are delays: with delays of 100 and 500 ms, up to three attempts
  // are made.
  const maxAttempts = delays.length + 1;
  let previousCode: string | undefined;
  for (let attempt = 1; ; attempt += 1) {
    try {
      const result = await readOnce(filePath, getAllowedRoots());
      if (previousCode) {
        logger.info('[file-preview] project file read recovered', {
          event: 'project_file_preview_read_recovered',
          filePath,
          attempts: attempt,
          previousCode,
        });
      }
      return result;
    } catch (error) {
      const code = getErrorCode(error);
      if (!isTransientCode(code)) throw error;
      const facts = { filePath, code, syscall: (error as NodeJS.ErrnoException).syscall };
      // Attempt 1 uses the first delay. After the last attempt, the index is past the end, and the
      // undefined delay ends the loop, which has no condition of its own.
      const delayMs = delays[attempt - 1];
      if (delayMs === undefined) {
        logger.warn('[file-preview] project file read failed after retries', {
          event: 'project_file_preview_read_failed',
          ...facts,
          attempts: attempt,
          maxAttempts,
          retryable: true,
        });
        throw error;
      }
      logger.warn('[file-preview] transient project file read; retrying', {
        event: 'project_file_preview_read_retry',
        ...facts,
        attempt,
        nextAttempt: attempt + 1,
        maxAttempts,
        delayMs,
      });
      previousCode = code;
      await setTimeout(delayMs);
    }
  }
}
