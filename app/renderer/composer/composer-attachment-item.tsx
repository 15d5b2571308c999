/*
 * Turns an attachment's upload state into the properties of its chip. The tooltip joins the file
 * name, the status line and the processing notice, and skips whichever is empty.
 */
import { attachmentProcessingNotice } from '../attachments/attachment-processing-notice';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import { ComposerAttachmentChip } from '../attachments/composer-attachment-chip';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { attachmentStatusLine } from './attachment-status-line';

/**
 * Covers the three upload states. Processing after the upload is shown through the notice instead.
 */
const CHIP_STATUS = { uploading: 'loading', error: 'error', ready: 'ready' } as const;

function createAttachmentRecord(attachment: ComposerAttachment): AttachmentRecord | undefined {
  const { status, attachment_id, processingStatus = 'ready' } = attachment;
  // Without an id or before the upload is complete there is no record to pass to the chip.
  if (status !== 'ready' || !attachment_id) return undefined;
  // Replaces the upload status with the processing status, which is “ready” if none is given.
  return { ...attachment, attachment_id, status: processingStatus };
}

/** An attachment of the next prompt. */
export function ComposerAttachmentItem({
  attachment,
  onRemove,
  onEdit,
  onOpen,
}: {
  attachment: ComposerAttachment;
  onRemove?(reference: string): void;
  onEdit?(attachment: ComposerAttachment): void;
  onOpen?(attachment: AttachmentRecord): void;
}) {
  const { filename, _localId, _file, _source } = attachment;
  const notice = attachmentProcessingNotice(attachment);
  // Editing requires the text's local file, and also `onRemove`, so a chip that can't be removed
  // can't be edited either.
  const canEdit = onRemove && onEdit && _source === 'pasted-text' && _file !== undefined;
  return (
    <ComposerAttachmentChip
      filename={filename}
      mimeType={attachment.mime_type}
      file={_file}
      attachment={createAttachmentRecord(attachment)}
      status={CHIP_STATUS[attachment.status]}
      statusLabel={notice?.label}
      statusText={notice?.message}
      failureReason={attachment.error}
      title={[filename, attachmentStatusLine(attachment), notice?.message]
        .filter(Boolean)
        .join(' — ')}
      removeKey={_localId || filename}
      onRemove={onRemove}
      onEdit={canEdit ? () => onEdit(attachment) : undefined}
      onOpen={onOpen}
    />
  );
}
