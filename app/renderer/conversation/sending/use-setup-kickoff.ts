import { useEffect, useReducer, useRef } from 'react';
import type { SetupKickoff } from '../../screen-interfaces';
import type { PromptSubmissionOperations } from './use-prompt-submission';

export interface SetupKickoffInputs {
  setupKickoff?: SetupKickoff | null;
  setupKickoffReady?: boolean;
  onSetupKickoffHandled?(conversationId: string, clientMessageId: string): void;
}

const RETRY_DELAY_MS = 2000;

/**
 * Sends the first prompt of a new project, in which an agent sets up the project. Tries again later if it can't be sent
 * yet, for example because the application is still starting. The chat shows all other errors.
 */
export function useSetupKickoff(
  { setupKickoff, setupKickoffReady, onSetupKickoffHandled }: SetupKickoffInputs,
  pageConversationId: string | null,
  activateConversation: (conversationId: string) => void,
  send: PromptSubmissionOperations['sendHeldPrompt'],
): void {
  const lastAttempt = useRef<string | null>(null);
  const [failureCount, countFailure] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!setupKickoffReady || !setupKickoff) return;
    const { conversationId, message, clientMessageId } = setupKickoff;
    const attempt = `${clientMessageId} ${failureCount}`;
    if (conversationId !== pageConversationId || lastAttempt.current === attempt) return;
    lastAttempt.current = attempt;
    activateConversation(conversationId);
    void send(conversationId, message, clientMessageId).then((isDone) => {
      if (isDone) onSetupKickoffHandled?.(conversationId, clientMessageId);
      else setTimeout(countFailure, RETRY_DELAY_MS);
    });
  }, [
    setupKickoff,
    setupKickoffReady,
    onSetupKickoffHandled,
    pageConversationId,
    activateConversation,
    send,
    failureCount,
  ]);
}
