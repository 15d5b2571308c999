import { useEffect, useReducer, useRef } from 'react';
import type { SetupKickoff } from '../../regions';
import type { PromptSubmissionOperations } from './use-prompt-submission';

export interface SetupKickoffInputs {
  setupKickoff?: SetupKickoff | null;
  /** The model and the coding agent of the conversation are known. */
  setupKickoffReady?: boolean;
  onSetupKickoffHandled?(conversationId: string, clientMessageId: string): void;
}

const AGAIN_AFTER_MS = 2000;

/**
 * Sends what a new project's first chat begins with. It is let go only once it has left or was refused
 * for good: what keeps it back right after a start goes away by itself. The rest the chat shows.
 */
export function useSetupKickoff(
  { setupKickoff, setupKickoffReady, onSetupKickoffHandled }: SetupKickoffInputs,
  pageConversationId: string | null,
  activateConversation: (conversationId: string) => void,
  send: PromptSubmissionOperations['sendHeldPrompt'],
): void {
  const handled = useRef<string | null>(null);
  const [failures, countFailure] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!setupKickoffReady || !setupKickoff) return;
    const { conversationId, message, clientMessageId } = setupKickoff;
    const attempt = `${clientMessageId} ${failures}`;
    if (conversationId !== pageConversationId || handled.current === attempt) return;
    handled.current = attempt;
    activateConversation(conversationId);
    void send(conversationId, message, clientMessageId).then((isDone) => {
      if (isDone) onSetupKickoffHandled?.(conversationId, clientMessageId);
      else setTimeout(countFailure, AGAIN_AFTER_MS);
    });
  }, [
    setupKickoff,
    setupKickoffReady,
    onSetupKickoffHandled,
    pageConversationId,
    activateConversation,
    send,
    failures,
  ]);
}
