/*
 * Extracts a turn's outcome from its timeline blocks: the cleaned text of its final answer, both
 * in parts and joined, and the metadata of the document it produced.
 */
import type { TimelineBlock } from './timeline-block';
import { stripToolActivityMarkup } from './tool-activity-markup';
import type { ArtifactMetadata, AssistantTranscriptRow, FinalAnswerBlock } from './transcript-row';

const SOURCE_KINDS = { markdown: 'assistant_markdown', summary: 'assistant_summary' } as const;
const DISCARDED_STATUSES: readonly unknown[] = ['failed', 'canceled', 'steered'];

/** Returns the parts of a turn's final answer, in the order of the given blocks. */
export function finalAnswerBlocks(blocks: readonly TimelineBlock[]): FinalAnswerBlock[] {
  return blocks.flatMap(({ block_id, kind, scope, status, data }) => {
    if (kind !== 'markdown' && kind !== 'summary') return [];
    // A block without a status passes, so only an explicitly failed, canceled or steered one is
    // dropped.
    if (scope !== 'final' || DISCARDED_STATUSES.includes(status)) return [];
    const text = stripToolActivityMarkup(data?.content ?? '');
    // Text that is empty after stripping is dropped here, so the joined answer gets no stray blank
    // paragraphs.
    return text ? [{ blockId: block_id, sourceKind: SOURCE_KINDS[kind], text }] : [];
  });
}

export function finalAnswerText(
  timeline: readonly TimelineBlock[],
): AssistantTranscriptRow['answerText'] {
  // Parts "A" and "B" become "A", a blank line and "B". Without any parts, the text is an empty
  // string.
  const blocks = finalAnswerBlocks(timeline);
  return { text: blocks.map(({ text }) => text).join('\n\n'), blocks };
}

/** Returns the document that a turn has created as its result, or null if there is none. */
export function artifactMetadataFromBlocks(
  blocks: readonly TimelineBlock[],
): ArtifactMetadata | null {
  // Only the first final artifact counts: if it has no path, the result is null even if a later
  // one has.
  const data = blocks.find(({ kind, scope }) => kind === 'artifact' && scope === 'final')?.data;
  if (!data?.path) return null;
  return {
    path: data.path,
    artifactType: data.document_kind || 'document',
    title: data.title || 'Document',
    titlePrefix: '',
    mimeType: data.mime_type,
    size: data.size,
    attachmentId: data.attachment_id,
    conversationId: data.conversation_id,
    contentHash: data.content_hash,
  };
}
