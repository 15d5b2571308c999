import type { ComposerAttachment } from '../attachments/composer-attachment';
import { formatFileSize } from '../kit/file-size';

function fileTypeLabel(filename: string): string {
  const extension = filename.slice(filename.lastIndexOf('.') + 1).trim();
  return extension.slice(0, 5).toUpperCase() || 'FILE';
}

/** Returns a line with an attachment's type and size, or with the state or error of its upload. */
export function attachmentStatusLine(attachment: ComposerAttachment): string {
  const { filename, status, error, warning, size } = attachment;
  const type = fileTypeLabel(filename);
  if (status === 'uploading') return `${type} • Uploading...`;
  if (status === 'error') return error || `${type} • Upload failed`;
  const line = `${type} • ${formatFileSize(size)}`;
  return warning ? `${line} • Warning: ${warning}` : line;
}
