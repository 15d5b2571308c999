/*
 * Shows an attachment's image from the address that useImageUrl provides, and a generic icon while
 * there is no address or after the image at that address failed to load.
 */
import { Image } from 'lucide-react';
import { useState } from 'react';
import { useImageUrl } from '../../attachments/use-image-url';
import { Icon } from '../../kit';
import type { AttachmentRecord } from '../../services/cloud/attachments/attachment-records';

interface QueuedAttachmentThumbnailProps {
  attachment: AttachmentRecord;
  loadContent(attachment: AttachmentRecord): Promise<Uint8Array>;
}

/** A thumbnail of an image, or an icon while it can't be shown. */
export function QueuedAttachmentThumbnail({
  attachment,
  loadContent,
}: QueuedAttachmentThumbnailProps) {
  const { address } = useImageUrl({ attachment, mimeType: attachment.mime_type, loadContent });
  // Holds the failed address rather than a flag, so that a new address is tried without resetting
  // this state.
  const [broken, setBroken] = useState<string | null>(null);
  if (!address || address === broken) return <Icon icon={Image} size={16} />;
  return (
    <img
      className="u-queued-message__thumbnail"
      src={address}
      alt={attachment.filename}
      onError={() => setBroken(address)}
    />
  );
}
