import { messageOf } from '../../../../base/common/message-of';

/** Why a file cannot be shown, as its reader is told. */
export interface PreviewFailure {
  message: string;
  /** It may be there in a moment. */
  retryable: boolean;
}

const TEMPORARY = /\b(?:ETIMEDOUT|EAGAIN|EBUSY)\b/i;

export function classifyPreviewError(error: unknown): PreviewFailure {
  const { retryable, code } = Object(error) as { retryable?: unknown; code?: unknown };
  const message = isMissingFile(error) ? 'There is no such file here.' : messageOf(error);
  if (typeof retryable === 'boolean') return { message, retryable };
  return { message, retryable: TEMPORARY.test(`${code} ${message}`) };
}

/** There is no such file any more, here or on the computer that has it. */
export const isMissingFile = (error: unknown): boolean =>
  /\b(?:ENOENT|NOT_FOUND)\b/.test(`${Object(error).code} ${messageOf(error)}`);
