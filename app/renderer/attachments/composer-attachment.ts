import type { PromptAttachment } from '../conversation/sending/submission-inputs';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';

/** A file that the composer shows; most of it becomes known with its upload. */
export interface ComposerAttachment extends PromptAttachment {
  uploaded_at: string;
  /** The service's own word on the file. */
  processingStatus?: AttachmentRecord['status'];
  error?: string | null;
  warning?: string | null;
  content_hash?: string | null;
  generation?: number | string | null;
  /** A long text that was pasted and became a file, or the picture of a mark on a page. */
  _source?: 'pasted-text' | 'page-mark';
  /** A crash took its bytes; only the name is left. */
  isLost?: boolean;
}

/** What a message's reference to a file stands for. */
export type AttachmentResolution =
  | { status: 'resolved'; attachment: AttachmentRecord; displayName: string }
  | { status: 'loading'; displayName: string }
  | {
      status: 'unavailable';
      displayName: string;
      reason: 'ambiguous' | 'metadata_error' | 'missing';
    };

/** How messages find and read the files that they name. */
export interface AttachmentSource {
  resolveAttachment(reference: string): AttachmentResolution;
  loadAttachmentContent(attachment: AttachmentRecord): Promise<Uint8Array>;
  openAttachment(attachment: AttachmentRecord): void;
}
