import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import type { AttachmentResolution } from './composer-attachment';
import { looksLikeAttachmentId } from './looks-like-attachment-id';

/** The list of a conversation's files, and whether this list has been loaded. */
export interface AttachmentListing {
  state: 'loading' | 'ready' | 'error';
  records: readonly AttachmentRecord[];
}

/** Returns the files with this ID or name. Older messages refer to files by name, which several files may share. */
export function findAttachments(
  records: readonly AttachmentRecord[],
  idOrName: string,
): AttachmentRecord[] {
  const byId = records.find(({ attachment_id }) => attachment_id === idOrName);
  return byId ? [byId] : records.filter(({ filename }) => filename === idOrName);
}

/** Returns the file to which a message refers by ID or name, or the reason why it isn't available. */
export function resolveAttachment(
  { state, records }: AttachmentListing,
  reference: string,
): AttachmentResolution {
  const [attachment, anotherMatch] = findAttachments(records, reference);
  if (anotherMatch) return { status: 'unavailable', displayName: reference, reason: 'ambiguous' };
  if (attachment) return { status: 'resolved', attachment, displayName: attachment.filename };
  const filename = looksLikeAttachmentId(reference) ? null : reference;
  if (state === 'loading') return { status: 'loading', displayName: filename ?? 'Attachment' };
  return {
    status: 'unavailable',
    displayName: filename ?? 'Attachment unavailable',
    reason: state === 'error' ? 'metadata_error' : 'missing',
  };
}
