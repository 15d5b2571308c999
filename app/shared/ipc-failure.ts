import { isDiskFullMessageFromGit } from '../../base/common/full-disk';
import { hasText } from '../../base/common/non-empty-text';

export interface IpcFailure {
  success: false;
  error: string;
  code?: string;
  retryable?: boolean;
}

/** Creates the response to a request that failed. The error is a message for the user. */
export function createIpcFailure(error: string): { success: false; error: string };
export function createIpcFailure(error: string, code?: string): IpcFailure;
export function createIpcFailure(error: string, code?: string): IpcFailure {
  return { success: false, error, ...(code && { code }) };
}

export const DISK_FULL = 'The disk is full. Free up some space, then try again.';
/**
 * Matches the output of a push to a git host on another computer. If that output reports a full disk, the host's disk
 * is full, not this computer's. Vostrel Git (at 127.0.0.1) runs on this computer, so its output doesn't match.
 */
const REMOTE_HOST_MESSAGE = /^remote: [\s\S]*^To (?!https:\/\/127\.0\.0\.1:)/m;
/** Returns whether the error output of a program reports that this computer's disk is full. */
export const isLocalDiskFullMessage = (errorOutput: string): boolean =>
  isDiskFullMessageFromGit(errorOutput) && !REMOTE_HOST_MESSAGE.test(errorOutput);
const PERMISSION_ERROR_CODES = ['EACCES', 'EPERM', 'EROFS'];

/** Returns a message that tells the user how to solve an error of the file system, or null for other errors. */
function describeSystemError(code: unknown, path: unknown): string | null {
  if (code === 'ENOSPC') return DISK_FULL;
  if (!PERMISSION_ERROR_CODES.includes(String(code)) || !hasText(path)) return null;
  return `Vostrel has no permission to access ${path}. Change the permissions of this file or folder, then try again.`;
}

/** Converts an error to a response for the page. `fallbackMessage` is the message if the error has none. */
export function toIpcFailure(error: unknown, fallbackMessage: string): IpcFailure {
  const { message, code, path, retryable } = (error ?? {}) as {
    message?: unknown;
    code?: unknown;
    path?: unknown;
    retryable?: unknown;
  };
  return {
    success: false,
    error: describeSystemError(code, path) ?? (hasText(message) ? message : fallbackMessage),
    ...(hasText(code) && { code }),
    ...(typeof retryable === 'boolean' && { retryable }),
  };
}
