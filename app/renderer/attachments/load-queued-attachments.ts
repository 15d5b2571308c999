/*
 * Turns the file references of a queued message back into attachments. One request gets the
 * conversation's records, and each reference must match exactly one of them before any content is
 * fetched. Images are then downloaded in parallel, and a single failure rejects the whole result.
 */
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { cloudApi } from '../services/cloud/cloud-api';
import type { RestoredAttachment } from './attachment-drafts';
import { findAttachments } from './resolve-attachment';

const IMAGE_NAME = /\.(png|jpe?g|gif|webp|avif|bmp|heic)$/i;
const GONE = 'Could not restore the queued attachment. The message remains queued.';

/**
 * The name also counts, so `photo.PNG` is an image even if its MIME type is a general one.
 */
const isImage = ({ mime_type, filename }: AttachmentRecord) =>
  mime_type.startsWith('image/') || IMAGE_NAME.test(filename);

/**
 * When a queued message is moved back to the composer, loads the names and other details of its files. For images, also
 * loads the contents.
 */
export async function loadQueuedAttachments(
  conversationId: string,
  references: readonly string[],
): Promise<RestoredAttachment[]> {
  if (references.length === 0) return [];
  const records = await cloudApi.listAttachments(conversationId);
  const attachments = references.map((reference) => {
    const [attachment, another] = findAttachments(records, reference);
    if (!attachment || another) throw new Error(GONE);
    return attachment;
  });
  // The set compares objects, which works because `findAttachments` returns the elements of
  // `records` themselves: a name and an ID for one file collapse into one entry.
  return Promise.all(
    [...new Set(attachments)].map(async (attachment) => {
      if (!isImage(attachment)) return { attachment };
      const { attachment_id, filename, mime_type } = attachment;
      const bytes = await cloudApi.getAttachmentContent(conversationId, attachment_id);
      return { attachment, file: new File([bytes], filename, { type: mime_type }) };
    }),
  );
}
