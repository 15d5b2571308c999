import { useMemo, useRef, useState } from 'react';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { AnswerText } from '../thread/chat-thread';
import {
  type AnswerPreviewEvent,
  createAnswerPreview,
  type MessageRef,
  stepAnswerPreview,
} from './answer-preview';

/** The answer that grows in the conversation that the page was opened with, ahead of its record. */
export function useAnswerPreview(conversationId: string | null) {
  const [state, setState] = useState(() => createAnswerPreview(conversationId));
  const latest = useRef(state);
  const events = useMemo(() => {
    // Most events change nothing. A reducer of React's would draw the page to find that out.
    const step = (event: AnswerPreviewEvent) => {
      const next = stepAnswerPreview(latest.current, event);
      if (next === latest.current) return;
      latest.current = next;
      setState(next);
    };
    return {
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
    };
  }, []);
  const { preview, suppressed } = state;
  return { preview, suppressed, ...events };
}
