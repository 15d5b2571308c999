import { useMemo, useState } from 'react';
import type { ChatPageProps } from '../chat/chat-page-props';
import { clearSetupKickoff, readSetupKickoff } from '../projects/setup-kickoff-outbox';

/** Returns the prompt that sets up a new project, if the open chat must still send it automatically. */
export function useUnsentProjectSetupPrompt(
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
