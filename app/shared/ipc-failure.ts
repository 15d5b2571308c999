import { gitSaysDiskIsFull } from '../../base/common/full-disk';
import { hasText } from '../../base/common/non-empty-text';

export interface IpcFailure {
  success: false;
  error: string;
  code?: string;
  retryable?: boolean;
}

/** The answer of what was not done. The error is a sentence for the user. */
export function refuse(error: string): { success: false; error: string };
export function refuse(error: string, code?: string): IpcFailure;
export function refuse(error: string, code?: string): IpcFailure {
  return { success: false, error, ...(code && { code }) };
}

export const DISK_FULL = 'The disk is full. Free some space, then try again.';
/** What a remote says of its own disk. That of Vostrel Git is this computer's. */
const IS_ELSEWHERE = /^remote: [\s\S]*^To (?!https:\/\/127\.0\.0\.1:)/m;
/** Whether a program says that it was the disk. */
export const isAboutFullDisk = (words: string): boolean =>
  gitSaysDiskIsFull(words) && !IS_ELSEWHERE.test(words);
const FORBIDDEN = ['EACCES', 'EPERM', 'EROFS'];

/** What the system refused, in words that say what to do. */
function describeSystemError(code: unknown, path: unknown): string | null {
  if (code === 'ENOSPC') return DISK_FULL;
  if (!FORBIDDEN.includes(String(code)) || !hasText(path)) return null;
  return `Vostrel has no permission for ${path}. Change the permissions there, then try again.`;
}

/** What an error has to say to the page: its sentence, and what it knows besides. */
export function failureOf(error: unknown, fallback: string): IpcFailure {
  const { message, code, path, retryable } = (error ?? {}) as {
    message?: unknown;
    code?: unknown;
    path?: unknown;
    retryable?: unknown;
  };
  return {
    success: false,
    error: describeSystemError(code, path) ?? (hasText(message) ? message : fallback),
    ...(hasText(code) && { code }),
    ...(typeof retryable === 'boolean' && { retryable }),
  };
}
