import { useMemo, useState } from 'react';
import type { ChatPageProps } from '../chat/chat-page-props';
import { clearSetupKickoff, readSetupKickoff } from '../projects/setup-kickoff-outbox';

/**
 * Returns the prompt that must be sent automatically in the open chat, or null if there is none or it has been sent.
 */
export function usePendingSetupPrompt(
  conversationId: string | null,
): Pick<ChatPageProps, 'setupKickoff' | 'onSetupKickoffHandled'> {
  const stored = useMemo(() => readSetupKickoff(conversationId), [conversationId]);
  const [handledId, setHandledId] = useState<string | null>(null);
  return {
    setupKickoff: stored?.clientMessageId === handledId ? null : stored,
    onSetupKickoffHandled(id, clientMessageId) {
      clearSetupKickoff(id, clientMessageId);
      setHandledId(clientMessageId);
    },
  };
}
