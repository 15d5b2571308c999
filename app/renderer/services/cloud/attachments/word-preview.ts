/*
 * Has the cloud service convert a Word document to PDF and checks the metadata in the response
 * headers before reading the PDF. Refused responses, invalid metadata and network errors all leave
 * through the same `catch` block, so callers get a `FilePreviewError` unless the request was
 * aborted. There is one attempt only; `retryable` tells the caller whether another is worthwhile.
 */
import { isRecord } from '../../../../../base/common/is-record';
import { apiFetch } from '../../session/api-fetch';
import { FilePreviewError } from '../errors/file-preview-error';
import { previewFailure } from './attachment-content';

export interface WordPreviewResult {
  /** The document as a PDF file. */
  bytes: Uint8Array<ArrayBuffer>;
  pageCount: number;
  /**
   * The SHA-256 hash of the Word document from which the PDF was created. Compare it with the hash of the requested
   * document before showing the pages.
   */
  sourceHash: string;
}

const FAILED = 'Failed to prepare Word preview';

/**
 * Values from the response body take precedence, and the status fills the gaps. A body that isn't
 * JSON counts as having no details: status 501 then gives the code `HTTP_501` and `retryable:
 * true`.
 */
async function createPreviewError(response: Response): Promise<FilePreviewError> {
  const { status } = response;
  const body = (await response.json().catch(() => null)) as { detail?: unknown } | null;
  const detail = body?.detail;
  // The service sends either only the message, or an object that contains it.
  const { message, code, retryable } = isRecord(detail) ? detail : { message: detail };
  const isTemporary = status === 408 || status === 429 || status >= 500;
  return new FilePreviewError(typeof message === 'string' ? message : FAILED, {
    code: typeof code === 'string' ? code : `HTTP_${status}`,
    retryable: typeof retryable === 'boolean' ? retryable : isTemporary,
  });
}

export async function previewWordDocument(
  bytes: Uint8Array,
  filename: string,
  sourceFormat: 'doc' | 'docx',
  { signal }: { signal?: AbortSignal } = {},
): Promise<WordPreviewResult> {
  try {
    const response = await apiFetch('/chat/document-previews/word', {
      method: 'POST',
      headers: {
        'Content-Type': 'application/octet-stream',
        'X-Vostrel-Filename': encodeURIComponent(filename),
        'X-Vostrel-Source-Format': sourceFormat,
      },
      body: new Uint8Array(bytes),
      signal,
    });
    if (!response.ok) throw await createPreviewError(response);
    const sourceHash = response.headers.get('X-Vostrel-Source-SHA256')?.trim().toLowerCase() ?? '';
    // A missing header gives `Number(null)`, which is 0 and fails the check for at least one page.
    const pageCount = Number(response.headers.get('X-Vostrel-PDF-Pages'));
    const isHashValid = /^[0-9a-f]{64}$/.test(sourceHash);
    const isPageCountValid = Number.isSafeInteger(pageCount) && pageCount >= 1;
    if (!isHashValid || !isPageCountValid) {
      throw new FilePreviewError('Word preview returned invalid integrity metadata', {
        code: 'ERR_WORD_PREVIEW_INTEGRITY',
        retryable: true,
      });
    }
    return { bytes: new Uint8Array(await response.arrayBuffer()), pageCount, sourceHash };
  } catch (error) {
    // Also receives the errors thrown in the `try` block above. If the caller has aborted, the
    // abort reason replaces them.
    throw previewFailure(error, signal);
  }
}
