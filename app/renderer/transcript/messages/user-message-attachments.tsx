/*
 * Shows the files and context items of a prompt. Each file reference is resolved through the
 * transcript actions and becomes a chip, whose look depends on whether the attachment is resolved,
 * loading or unavailable. Context items are rendered separately, but they are also needed for the
 * files, to leave out annotation screenshots.
 */
import { attachmentProcessingNotice } from '../../attachments/attachment-processing-notice';
import type { AttachmentResolution } from '../../attachments/composer-attachment';
import { ComposerAttachmentChip } from '../../attachments/composer-attachment-chip';
import { looksLikeAttachmentId } from '../../attachments/looks-like-attachment-id';
import { isUnsupportedFileType } from '../../attachments/unsupported-file-type';
import type { ContextPill } from '../../conversation/pills/context-pill';
import { excludeAnnotationScreenshots } from '../../conversation/pills/exclude-screenshots';
import { ErrorBanner } from '../../kit';
import { MessageContextPills } from '../../quotes/message-context-pills';
import { useTranscriptActions } from './transcript-actions';

/** The attachments and context items of a prompt. */

const REASONS = {
  ambiguous: 'Unavailable: multiple files share this legacy name.',
  metadata_error: 'Attachment metadata is unavailable. Retrying…',
  missing: 'Attachment is unavailable or was deleted.',
};

/**
 * Stands in when `resolveAttachment` is missing or returns nothing. A reference that looks like an
 * ID is replaced by a general text, while any other reference is shown as the name.
 */
const unknownAttachment = (reference: string): AttachmentResolution => ({
  status: 'unavailable',
  displayName: looksLikeAttachmentId(reference) ? 'Attachment unavailable' : reference,
  reason: 'missing',
});

function UserMessageAttachment({ resolution }: { resolution: AttachmentResolution }) {
  const { openAttachment, loadAttachmentContent } = useTranscriptActions();
  const { displayName } = resolution;
  // After this branch, TypeScript knows that the resolution has an `attachment`. A chip for an
  // unresolved file gets neither `onOpen` nor `loadContent`.
  if (resolution.status !== 'resolved') {
    const text =
      resolution.status === 'loading' ? 'Loading attachment…' : REASONS[resolution.reason];
    return (
      <ComposerAttachmentChip
        filename={displayName}
        status={resolution.status}
        statusText={text}
        failureReason={text}
      />
    );
  }
  const { attachment } = resolution;
  // The status is fixed to `ready` because the reference has been resolved. The attachment can
  // still be processing or have failed, which `processingStatus` and `error` pass on.
  const notice = attachmentProcessingNotice({
    status: 'ready',
    processingStatus: attachment.status,
    error: attachment.error,
  });
  // For an unsupported file type the banner is left out, but the chip still receives the notice's
  // label and message.
  return (
    <>
      <ComposerAttachmentChip
        filename={displayName}
        mimeType={attachment.mime_type}
        attachment={attachment}
        statusLabel={notice?.label}
        statusText={notice?.message}
        failureReason={attachment.error}
        onOpen={openAttachment}
        loadContent={loadAttachmentContent}
      />
      {notice && !isUnsupportedFileType(attachment) && (
        <ErrorBanner
          tone="warning"
          title={`${displayName} — ${notice.label}`}
          description={notice.message}
        />
      )}
    </>
  );
}

interface UserMessageAttachmentsProps {
  references: readonly string[];
  pills: readonly ContextPill[];
}

export function UserMessageAttachments({ references, pills }: UserMessageAttachmentsProps) {
  const { resolveAttachment } = useTranscriptActions();
  const files = excludeAnnotationScreenshots(references, pills);
  // Checked after the screenshots are excluded, so a prompt that had nothing else doesn't leave an
  // empty container.
  if (files.length === 0) return null;
  return (
    <div className="chat-user-attachments">
      {files.map((reference) => (
        <UserMessageAttachment
          key={reference}
          resolution={resolveAttachment?.(reference) ?? unknownAttachment(reference)}
        />
      ))}
    </div>
  );
}

export function UserMessagePills({ pills }: { pills: readonly ContextPill[] }) {
  // Items of the kind `assistant_response` alone show nothing here. If there is at least one item
  // of another kind, the whole list is passed on, including the responses.
  if (!pills.some(({ kind }) => kind !== 'assistant_response')) return null;
  return (
    <div className="chat-user-attachments">
      <MessageContextPills contextPills={pills} />
    </div>
  );
}
