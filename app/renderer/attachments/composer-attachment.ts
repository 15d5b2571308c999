import type { PromptAttachment } from '../conversation/sending/submission-inputs';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';

/** A file in the composer. Most of its details are only known after its upload. */
export interface ComposerAttachment extends PromptAttachment {
  uploaded_at: string;
  /** The attachment's processing status, as returned by the cloud service. */
  processingStatus?: AttachmentRecord['status'];
  error?: string | null;
  warning?: string | null;
  content_hash?: string | null;
  generation?: number | string | null;
  /** Set if the file was created from a long pasted text. */
  _source?: 'pasted-text';
  /** Whether the content was lost in a crash, so that the user has to choose the file again. */
  isLost?: boolean;
}

/** The file that a message refers to, or the reason why it isn't available. */
export type AttachmentResolution =
  | { status: 'resolved'; attachment: AttachmentRecord; displayName: string }
  | { status: 'loading'; displayName: string }
  | {
      status: 'unavailable';
      displayName: string;
      reason: 'ambiguous' | 'metadata_error' | 'missing';
    };

/** Finds, reads and opens the files that messages refer to. */
export interface AttachmentSource {
  resolveAttachment(reference: string): AttachmentResolution;
  loadAttachmentContent(attachment: AttachmentRecord): Promise<Uint8Array>;
  openAttachment(attachment: AttachmentRecord): void;
}
