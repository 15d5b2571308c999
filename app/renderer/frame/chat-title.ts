import type { LatestUserTurn } from '../chat/chat-page-props';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { isDraftSessionKey } from '../services/navigation/chat-session-key';
import type { OptimisticChat } from '../sidebar/app-sidebar-props';
import type { Selection } from './selection/selection';

/** A chat that has no title yet is called after its first prompt. */
export function chatTitle(
  { conversationId, sessionKey }: Selection,
  conversation: Conversation | null,
  latestTurn: LatestUserTurn | null,
): { conversationTitle: string; isConversationTitleTemporary: boolean } {
  if (conversation?.title) {
    return { conversationTitle: conversation.title, isConversationTitleTemporary: false };
  }
  const prompted = latestTurn?.chatSessionKey === sessionKey ? latestTurn.title : null;
  if (prompted) return { conversationTitle: prompted, isConversationTitleTemporary: true };
  const isLoading = conversationId !== null && !conversation;
  return { conversationTitle: isLoading ? '' : 'New chat', isConversationTitleTemporary: false };
}

/** A chat that is being started, once it has a name, and unless somebody has archived it already. */
export function optimisticChat(
  { sessionKey }: Selection,
  conversation: Conversation | null,
  latestTurn: LatestUserTurn | null,
): OptimisticChat | null {
  if (conversation?.status === 'archived') return null;
  if (latestTurn?.chatSessionKey !== sessionKey || !isDraftSessionKey(sessionKey)) return null;
  const { conversationId, projectId, title } = latestTurn;
  return title
    ? { id: conversationId ?? `draft:${sessionKey}`, conversationId, projectId, title }
    : null;
}
