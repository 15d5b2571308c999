import type { TranscriptRow } from '../../../conversation/rows/transcript-row';

const WORDS = 'The notes wait in a queue on this computer and are sent when the connection is back';

/** Returns a text whose length depends on the index, so that the rows have different heights. */
const plainText = (index: number) =>
  Array.from({ length: 1 + ((index * 7) % 23) }, (_, n) => `${WORDS}, ${index}.${n}.`).join(' ');

/** Returns a prompt for an even index, and an answer for an odd one. */
export function createSampleRow(index: number): TranscriptRow {
  const row = {
    rowId: `row-${index}`,
    turnId: `turn-${Math.floor(index / 2)}`,
    requestTurnId: null,
    messageId: `message-${index}`,
    createdAt: index,
  };
  if (index % 2 === 0) {
    return {
      ...row,
      type: 'user',
      authorId: 'host',
      clientMessageId: `message-${index}`,
      content: `Question ${index}`,
      attachmentFilenames: null,
      contextPills: null,
    };
  }
  return {
    ...row,
    type: 'ai',
    status: 'completed',
    isStreaming: false,
    content: plainText(index),
    streamingMessages: null,
    timelineBlocks: null,
    answerText: null,
    artifactMetadata: null,
    assistantError: null,
    startedAt: index,
    completedAt: index,
    routingDecision: null,
    autoModelSelection: null,
    nextActions: [],
    hasPersistedNextActionsUnit: false,
  };
}

export const createSampleRows = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, offset) => createSampleRow(from + offset));
