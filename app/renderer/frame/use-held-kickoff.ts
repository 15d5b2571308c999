import { useMemo, useState } from 'react';
import type { ChatPageProps } from '../chat/chat-page-props';
import { clearSetupKickoff, readSetupKickoff } from '../projects/setup-kickoff-outbox';

/** The prompt with which the open chat is to begin, until it has been sent. */
export function useHeldKickoff(
  conversationId: string | null,
): Pick<ChatPageProps, 'setupKickoff' | 'onSetupKickoffHandled'> {
  const held = useMemo(() => readSetupKickoff(conversationId), [conversationId]);
  const [handledId, setHandledId] = useState<string | null>(null);
  return {
    setupKickoff: held?.clientMessageId === handledId ? null : held,
    onSetupKickoffHandled(id, clientMessageId) {
      clearSetupKickoff(id, clientMessageId);
      setHandledId(clientMessageId);
    },
  };
}
