import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';

/** A file that the service cannot read at all: its chip says enough of it. */
export const isUnsupportedFileType = ({
  status,
  error,
}: {
  status?: AttachmentRecord['status'];
  error?: string | null;
}): boolean => status === 'failed' && /^unsupported file type(?:\s|$)/i.test(error?.trim() ?? '');
