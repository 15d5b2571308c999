/*
 * Reduces the service's processing statuses to `ready` or `error` plus a message. A partly
 * processed file stays usable and carries a warning.
 */
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';

interface UploadStatus {
  status: 'ready' | 'error';
  error: string | null;
  warning: string | null;
}

/**
 * An upload that is still being processed counts as an error here too.
 */
const FAILURES: Record<string, string> = {
  failed: 'File processing failed',
  cancelled: 'File processing was cancelled',
  uploaded: 'File processing did not finish',
  processing: 'File processing did not finish',
};

/** Converts the cloud service's response to an upload into the status that the composer shows. */
export function normalizeUploadStatus(
  answer: Partial<Pick<AttachmentRecord, 'error'>> & { status?: string },
): UploadStatus {
  const status = answer.status?.trim().toLowerCase();
  // A blank message becomes an empty string, which `||` below replaces with a default.
  const message = answer.error?.trim();
  if (status === 'ready') return { status, error: null, warning: null };
  if (status === 'partial') {
    const warning = message || 'File could only be partially processed';
    return { status: 'ready', error: null, warning };
  }
  if (!status) {
    const error = message || 'File processing status was not returned';
    return { status: 'error', error, warning: null };
  }
  // Unknown statuses are errors: "Queued" without a message gives "File is not ready (queued)".
  const defaultMessage = FAILURES[status] ?? `File is not ready (${status})`;
  return { status: 'error', error: message || defaultMessage, warning: null };
}
