import { useEffect } from 'react';
import { isLocallyHostedConversation } from '../../handoff/locally-hosted-conversation';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { localRuntime } from '../../services/platform/main-process';

const SETTLED_MS = 300;

const gitUpdatedAt = (conversation: Conversation | null): string | null => {
  const git = conversation?.metadata?.git as { updated_at?: unknown } | null | undefined;
  return typeof git?.updated_at === 'string' ? git.updated_at : null;
};

/** Lets the agent runtime of this computer get ready for a chat that the user looks at. */
export function usePrepareConversation(conversation: Conversation | null, accountId: string): void {
  const conversationId = conversation?.id ?? null;
  const updatedAt = gitUpdatedAt(conversation);
  const isHostedHere = isLocallyHostedConversation(conversation, conversationId, accountId);
  useEffect(() => {
    const prepare = localRuntime()?.sidecar?.prepareConversation;
    if (!isHostedHere || !conversationId || !prepare) return;
    const timer = setTimeout(
      () => void prepare(conversationId, updatedAt).catch(() => {}),
      SETTLED_MS,
    );
    return () => clearTimeout(timer);
  }, [conversationId, updatedAt, isHostedHere]);
}
