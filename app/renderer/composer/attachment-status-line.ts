import type { ComposerAttachment } from '../attachments/composer-attachment';
import { formatFileSize } from '../kit/file-size';

function fileTypeLabel(filename: string): string {
  const ending = filename.slice(filename.lastIndexOf('.') + 1).trim();
  return ending.slice(0, 5).toUpperCase() || 'FILE';
}

/** One line on a file and on what became of it. */
export function attachmentStatusLine(attachment: ComposerAttachment): string {
  const { filename, status, error, warning, size } = attachment;
  const type = fileTypeLabel(filename);
  if (status === 'uploading') return `${type} • Uploading...`;
  if (status === 'error') return error || `${type} • Upload failed`;
  const line = `${type} • ${formatFileSize(size)}`;
  return warning ? `${line} • Warning: ${warning}` : line;
}
