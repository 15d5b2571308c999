import type { TimelineBlockData } from '../../conversation/rows/timeline-block';
import type { ArtifactMetadata } from '../../conversation/rows/transcript-row';
import type { ArtifactOpenOptions } from '../messages/transcript-actions';

/**
 * Returns the path of a file that the agent has created, and the options for opening it. Missing details are taken from
 * `metadata`, unless it describes another file.
 */
export function getArtifactDetails(
  data: TimelineBlockData,
  metadata: ArtifactMetadata | null,
): { path?: string; options: ArtifactOpenOptions } {
  const matchingMetadata = !data.path || data.path === metadata?.path ? metadata : null;
  const attachmentId = data.attachment_id ?? matchingMetadata?.attachmentId;
  const conversationId = data.conversation_id ?? matchingMetadata?.conversationId;
  const contentHash = data.content_hash ?? matchingMetadata?.contentHash;
  return {
    path: data.path || matchingMetadata?.path,
    options: {
      mimeType: data.mime_type ?? matchingMetadata?.mimeType,
      size: data.size ?? matchingMetadata?.size,
      ...(attachmentId && conversationId && { attachmentId, conversationId, contentHash }),
    },
  };
}
