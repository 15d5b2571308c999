import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';

/** Returns whether the cloud service can't read this type of file at all. The file's chip already shows that. */
export const isUnsupportedFileType = ({
  status,
  error,
}: {
  status?: AttachmentRecord['status'];
  error?: string | null;
}): boolean => status === 'failed' && /^unsupported file type(?:\s|$)/i.test(error?.trim() ?? '');
