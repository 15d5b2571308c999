/*
 * Downloads attachment bytes and decides when a failed request is worth repeating. A single
 * request either yields the bytes or throws an error with a `retryable` flag, and the loop in
 * `getAttachmentContent` reads that flag after `previewFailure` has normalised the error. The Word
 * preview uses `previewFailure` too.
 */
import { apiFetch } from '../../session/api-fetch';
import { readErrorMessage } from '../errors/chat-api-error';
import { FilePreviewError, toFilePreviewError } from '../errors/file-preview-error';
import { apiPath } from '../request';
import { wait } from '../wait';

/**
 * One entry per repetition, so there are at most three attempts: 200 ms pass before the second and
 * 800 ms before the third.
 */
const RETRY_DELAYS_MS = [200, 800];

/**
 * Converts an error to a `FilePreviewError`. If the caller has aborted the request, returns the signal's abort reason
 * instead.
 */
export function previewFailure(error: unknown, signal?: AbortSignal): unknown {
  if (signal?.aborted) return signal.reason;
  // An `AbortError` stays as it is. It isn't a `FilePreviewError`, so the loop below doesn't
  // repeat the request.
  return error instanceof Error && error.name === 'AbortError' ? error : toFilePreviewError(error);
}

async function fetchContent(path: string, signal?: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
  const response = await apiFetch(path, { signal });
  const { ok, status } = response;
  if (!ok) {
    throw new FilePreviewError(await readErrorMessage(response, 'Failed to load attachment'), {
      code: `HTTP_${status}`,
      retryable: status === 408 || status === 425 || status === 429 || status >= 500,
    });
  }
  return new Uint8Array(await response.arrayBuffer());
}

/** Downloads an attachment. Repeats the request a few times after temporary errors. */
export async function getAttachmentContent(
  conversationId: string,
  attachmentId: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<Uint8Array<ArrayBuffer>> {
  const path = apiPath`/chat/conversations/${conversationId}/attachments/by-id/${attachmentId}/content`;
  for (let attempt = 0; ; attempt++) {
    signal?.throwIfAborted();
    try {
      return await fetchContent(path, signal);
    } catch (error) {
      const failure = previewFailure(error, signal);
      // After the third failure `attempt` is 2 and this is undefined, which ends the loop even for
      // a retryable error.
      const delay = RETRY_DELAYS_MS[attempt];
      const isRetryable = failure instanceof FilePreviewError && failure.retryable;
      if (!isRetryable || delay === undefined) throw failure;
      await wait(delay, signal);
    }
  }
}
