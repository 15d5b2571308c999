/** Why a file cannot be shown, as its reader is told. */
export interface PreviewFailure {
  message: string;
  /** It may be there in a moment. */
  retryable: boolean;
}

const TEMPORARY = /\b(?:ETIMEDOUT|EAGAIN|EBUSY)\b/i;

export function classifyPreviewError(error: unknown): PreviewFailure {
  const message = error instanceof Error ? error.message : String(error);
  const { retryable, code } = Object(error) as { retryable?: unknown; code?: unknown };
  if (typeof retryable === 'boolean') return { message, retryable };
  return { message, retryable: TEMPORARY.test(`${code} ${message}`) };
}

/** There is no such file any more, here or on the computer that has it. */
export const isMissingFile = (error: unknown): boolean =>
  /\b(?:ENOENT|NOT_FOUND)\b/.test(`${Object(error).code} ${classifyPreviewError(error).message}`);
