/**
 * Describes an attachment as the service reports it, both in lists and as the result of a finished
 * upload.
 */
export interface AttachmentRecord {
  attachment_id: string;
  filename: string;
  size: number;
  mime_type: string;
  status: 'ready' | 'partial' | 'failed' | 'cancelled' | 'uploaded' | 'processing';
  error?: string | null;
  warning?: string | null;
  /** The SHA-256 hash in lowercase hexadecimal. */
  content_hash?: string | null;
  generation?: number | string | null;
  uploaded_at?: string;
}
