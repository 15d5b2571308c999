import type { LatestUserTurn } from '../chat/chat-page-props';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { isDraftSessionKey } from '../services/navigation/chat-session-key';
import type { OptimisticChat } from '../sidebar/app-sidebar-props';
import type { SelectedChatAndProject } from './selection/selection';

/** Returns the title of a chat. Until the chat has one, its first prompt is used. */
export function getChatTitleProps(
  { conversationId, sessionKey }: SelectedChatAndProject,
  conversation: Conversation | null,
  latestTurn: LatestUserTurn | null,
): { conversationTitle: string; isConversationTitleTemporary: boolean } {
  if (conversation?.title) {
    return { conversationTitle: conversation.title, isConversationTitleTemporary: false };
  }
  const promptTitle = latestTurn?.chatSessionKey === sessionKey ? latestTurn.title : null;
  if (promptTitle) return { conversationTitle: promptTitle, isConversationTitleTemporary: true };
  const isLoading = conversationId !== null && !conversation;
  return { conversationTitle: isLoading ? '' : 'New chat', isConversationTitleTemporary: false };
}

/**
 * Returns a sidebar entry for a chat that is still being created. Returns null if it has no title yet or was archived.
 */
export function optimisticChat(
  { sessionKey }: SelectedChatAndProject,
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
