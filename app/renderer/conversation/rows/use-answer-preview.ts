import { useMemo, useReducer } from 'react';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { AnswerText } from '../thread/chat-thread';
import { createAnswerPreview, type MessageRef, stepAnswerPreview } from './answer-preview';

/** The answer that grows in the conversation that the page was opened with, ahead of its record. */
export function useAnswerPreview(conversationId: string | null) {
  const [{ preview, suppressed }, step] = useReducer(
    stepAnswerPreview,
    conversationId,
    createAnswerPreview,
  );
  const events = useMemo(
    () => ({
      onAnswerDelta: (answer: AnswerText) => step({ type: 'delta', answer }),
      onAnswerReplace: (answer: AnswerText) => step({ type: 'replace', answer }),
      onAnswerReset: (conversationId: string, activeMessageId: string | null = null) =>
        step({ type: 'reset', conversationId, activeMessageId }),
      onOpeningProjection: (projection: ActorProjection) =>
        step({ type: 'projection', projection }),
      onLocalCommand: (conversationId: string, commandId: string) =>
        step({ type: 'local_command', conversationId, commandId }),
      settleAnswer: (message: MessageRef) => step({ type: 'settled', message }),
      clearAnswerPreview: () => step({ type: 'cleared' }),
    }),
    [],
  );
  return { preview, suppressed, ...events };
}
