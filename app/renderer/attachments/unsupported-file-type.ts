import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';

/** Returns whether the cloud service can't read files of this type at all. */
export const isUnsupportedFileType = ({
  status,
  error,
}: {
  status?: AttachmentRecord['status'];
  error?: string | null;
}): boolean => status === 'failed' && /^unsupported file type(?:\s|$)/i.test(error?.trim() ?? '');
