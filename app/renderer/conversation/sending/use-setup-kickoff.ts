import { useEffect, useRef } from 'react';
import type { SetupKickoff } from '../../regions';
import type { ChatController } from '../chat-controller';

export interface SetupKickoffInputs {
  setupKickoff?: SetupKickoff | null;
  /** The model and the coding agent of the conversation are known. */
  setupKickoffReady?: boolean;
  onSetupKickoffHandled?(conversationId: string, clientMessageId: string): void;
}

/** Sends what a new project's first chat begins with: once, whatever comes of it. */
export function useSetupKickoff(
  { setupKickoff, setupKickoffReady, onSetupKickoffHandled }: SetupKickoffInputs,
  pageConversationId: string | null,
  activateConversation: (conversationId: string) => void,
  send: ChatController['sendEnvResumptionMessage'],
): void {
  const handledId = useRef<string | null>(null);
  useEffect(() => {
    if (!setupKickoffReady || !setupKickoff) return;
    const { conversationId, message, clientMessageId } = setupKickoff;
    if (conversationId !== pageConversationId || handledId.current === clientMessageId) return;
    handledId.current = clientMessageId;
    activateConversation(conversationId);
    send(conversationId, message, clientMessageId)
      .then(() => onSetupKickoffHandled?.(conversationId, clientMessageId))
      .catch(() => {});
  }, [
    setupKickoff,
    setupKickoffReady,
    onSetupKickoffHandled,
    pageConversationId,
    activateConversation,
    send,
  ]);
}
