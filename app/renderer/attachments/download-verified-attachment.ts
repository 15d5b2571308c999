/*
 * Fetches a file's bytes from the cloud service and passes them on only after the integrity check
 * has succeeded.
 */
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { cloudApi } from '../services/cloud/cloud-api';
import { verifyAttachmentIntegrity } from '../services/placement/attachment-integrity';

/** Downloads a file. Rejects if the content differs from what was uploaded. */
export async function downloadAndVerifyAttachment(
  conversationId: string,
  {
    attachment_id,
    size,
    content_hash,
  }: Pick<AttachmentRecord, 'attachment_id' | 'content_hash'> & { size?: number },
): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = await cloudApi.getAttachmentContent(conversationId, attachment_id);
  // Awaited before returning, so that a mismatch, such as three bytes for a `size` of 4, rejects
  // the whole call.
  await verifyAttachmentIntegrity(bytes, { size, contentHash: content_hash });
  return bytes;
}
