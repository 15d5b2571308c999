import type { TimelineBlockData } from '../../conversation/rows/timeline-block';
import type { ArtifactMetadata } from '../../conversation/rows/transcript-row';
import type { ArtifactOpenOptions } from '../messages/transcript-actions';

/**
 * Returns the path and details of the document in a block. If details are missing, takes them from the turn's metadata,
 * provided that these describe the same document.
 */
export function getArtifactDetails(
  data: TimelineBlockData,
  metadata: ArtifactMetadata | null,
): { path?: string; options: ArtifactOpenOptions } {
  const known = !data.path || data.path === metadata?.path ? metadata : null;
  const attachmentId = data.attachment_id ?? known?.attachmentId;
  const conversationId = data.conversation_id ?? known?.conversationId;
  const contentHash = data.content_hash ?? known?.contentHash;
  return {
    path: data.path || known?.path,
    options: {
      mimeType: data.mime_type ?? known?.mimeType,
      size: data.size ?? known?.size,
      ...(attachmentId && conversationId && { attachmentId, conversationId, contentHash }),
    },
  };
}
