import { getErrorMessage } from '../../../../base/common/message-of';

/** The reason why a file can't be shown. */
export interface PreviewFailure {
  message: string;
  /** Whether the file may become available shortly. */
  retryable: boolean;
}

const TEMPORARY = /\b(?:ETIMEDOUT|EAGAIN|EBUSY)\b/i;

export function classifyPreviewError(error: unknown): PreviewFailure {
  const { retryable, code } = Object(error) as { retryable?: unknown; code?: unknown };
  const message = isFileMissingError(error) ? 'This file doesn’t exist.' : getErrorMessage(error);
  if (typeof retryable === 'boolean') return { message, retryable };
  return { message, retryable: TEMPORARY.test(`${code} ${message}`) };
}

/**
 * Returns whether the error says that a file doesn't exist. The file may be on this computer or on the host's computer.
 */
export const isFileMissingError = (error: unknown): boolean =>
  /\b(?:ENOENT|NOT_FOUND)\b/.test(`${Object(error).code} ${getErrorMessage(error)}`);
