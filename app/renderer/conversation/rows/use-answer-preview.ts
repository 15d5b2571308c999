import { useMemo, useRef, useState } from 'react';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { AnswerText } from '../thread/chat-thread';
import {
  type AnswerPreviewEvent,
  createAnswerPreviewState,
  type MessageRef,
  updateAnswerPreview,
} from './answer-preview';

/** Returns the text of the latest answer while it is being streamed, and functions that update this text. */
export function useAnswerPreview(conversationId: string | null) {
  const [state, setState] = useState(() => createAnswerPreviewState(conversationId));
  const latest = useRef(state);
  const events = useMemo(() => {
    // Doesn't use `useReducer`, because it would render the page after each event, and most events change nothing.
    const update = (event: AnswerPreviewEvent) => {
      const next = updateAnswerPreview(latest.current, event);
      if (next === latest.current) return;
      latest.current = next;
      setState(next);
    };
    return {
      onAnswerDelta: (answer: AnswerText) => update({ type: 'delta', answer }),
      onAnswerReplace: (answer: AnswerText) => update({ type: 'replace', answer }),
      onAnswerReset: (conversationId: string, activeMessageId: string | null = null) =>
        update({ type: 'reset', conversationId, activeMessageId }),
      onOpeningProjection: (projection: ActorProjection) =>
        update({ type: 'projection', projection }),
      onLocalCommand: (conversationId: string, commandId: string) =>
        update({ type: 'local_command', conversationId, commandId }),
      settleAnswer: (message: MessageRef) => update({ type: 'settled', message }),
      clearAnswerPreview: () => update({ type: 'cleared' }),
    };
  }, []);
  const { preview, suppressed } = state;
  return { preview, suppressed, ...events };
}
