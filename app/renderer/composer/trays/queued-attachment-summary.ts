/*
 * Turns the file names of a queued message into a text such as "2 images attached" and picks the
 * first resolved image for a thumbnail.
 */
import type { AttachmentSource } from '../../attachments/composer-attachment';
import type { AttachmentRecord } from '../../services/cloud/attachments/attachment-records';

const PICTURE_NAME = /\.(?:png|jpe?g|gif|webp|avif|bmp|svg|heic|heif)$/i;

interface AttachmentSummary {
  /** A short description of the attachments. Empty if there are none. */
  summary: string;
  firstImage: AttachmentRecord | null;
}

/** Summarizes the attachments of a queued message in a few words. */
export function queuedAttachmentSummary(
  names: readonly string[],
  resolveAttachment?: AttachmentSource['resolveAttachment'],
): AttachmentSummary {
  if (names.length === 0) return { summary: '', firstImage: null };
  // Without a resolver or a result from it, the name alone decides whether the file is an image.
  const files = names.map(
    (name) => resolveAttachment?.(name) ?? { status: 'loading' as const, displayName: name },
  );
  const images = files.filter((file) => {
    const mimeType = file.status === 'resolved' ? file.attachment.mime_type : '';
    return mimeType.startsWith('image/') || PICTURE_NAME.test(file.displayName);
  });
  // One file of another kind changes the noun for all: a.png and b.pdf give "2 files attached".
  const noun = images.length === files.length ? 'image' : 'file';
  // Images that are still loading count in the text, but can't be the thumbnail.
  const firstImage = images.find((file) => file.status === 'resolved');
  return {
    summary: `${files.length} ${noun}${files.length === 1 ? '' : 's'} attached`,
    firstImage: firstImage?.attachment ?? null,
  };
}
