/*
 * Builds placeholder rows from a draft alone: one with the user's text and one with an empty,
 * streaming answer. Both rows take their IDs from the command ID, so building them again for the
 * same draft gives the same IDs.
 */
import type { TranscriptRow } from '../rows/transcript-row';
import type { PromptDraft } from './prompt-draft';

/** Creates the rows of a prompt and its answer, as the transcript will show them once the command exists. */
export function createTemporaryPromptRows(
  draft: Pick<PromptDraft, 'commandId' | 'createdAt' | 'content' | 'attachmentFilenames' | 'pills'>,
  authorId: string,
): TranscriptRow[] {
  const { commandId } = draft;
  // Converts the ISO string to milliseconds since 1970: `1970-01-01T00:00:01.000Z` becomes 1000.
  // The answer row also uses it as its start time.
  const createdAt = Date.parse(draft.createdAt);
  const shared = { turnId: commandId, requestTurnId: null, messageId: null, createdAt };
  return [
    {
      ...shared,
      type: 'user',
      rowId: `command:${commandId}:user`,
      authorId,
      clientMessageId: commandId,
      content: draft.content,
      attachmentFilenames: draft.attachmentFilenames,
      contextPills: draft.pills,
      isWaiting: true,
    },
    {
      ...shared,
      type: 'ai',
      rowId: `command:${commandId}:assistant`,
      status: null,
      isStreaming: true,
      content: '',
      streamingMessages: null,
      timelineBlocks: null,
      answerText: null,
      artifactMetadata: null,
      assistantError: null,
      startedAt: createdAt,
      completedAt: null,
      routingDecision: null,
      autoModelSelection: null,
      nextActions: [],
      hasPersistedNextActionsUnit: false,
    },
  ];
}
