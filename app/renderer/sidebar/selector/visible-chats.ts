import type { OptimisticChat } from '../app-sidebar-props';
import type { SidebarSectionState } from '../sidebar-state';

export interface ChatLists {
  /** Null if no project is open. */
  activeProjectId: string | null;
  isLoadingProjects: boolean;
  pinned: SidebarSectionState;
  recent: SidebarSectionState;
  optimisticChat: OptimisticChat | null;
}

const hasLoadedOrFailed = ({ hasLoadedConversations, error }: SidebarSectionState) =>
  hasLoadedConversations || error !== null;

/** Returns the chat that is being created. Returns null if there is none, or if the lists already contain it. */
export function getChatBeingCreated(lists: ChatLists): OptimisticChat | null {
  const { optimisticChat: chat, activeProjectId, pinned, recent } = lists;
  if (!chat || chat.projectId !== activeProjectId) return null;
  const isListed = [pinned, recent].some(({ conversations }) =>
    conversations.some(({ id }) => id === chat.conversationId),
  );
  return isListed ? null : chat;
}

export function areChatsUnavailable(lists: ChatLists): boolean {
  const { activeProjectId, pinned, recent } = lists;
  return (
    activeProjectId !== null &&
    hasLoadedOrFailed(pinned) &&
    hasLoadedOrFailed(recent) &&
    (pinned.error !== null || recent.error !== null) &&
    pinned.conversations.length + recent.conversations.length === 0 &&
    !getChatBeingCreated(lists)
  );
}

/** Determines what to show under the heading “Recents”: chats, a placeholder or nothing. */
export function getRecentsContent(
  lists: ChatLists,
): 'nothing' | 'no-project' | 'loading' | 'no-chats' | 'rows' {
  const { activeProjectId, isLoadingProjects, recent } = lists;
  if (getChatBeingCreated(lists)) return 'rows';
  if (activeProjectId === null) return isLoadingProjects ? 'nothing' : 'no-project';
  if (recent.isLoading && !recent.hasLoadedConversations) return 'loading';
  if (recent.conversations.length > 0) return 'rows';
  if (recent.error !== null) return 'nothing';
  return recent.nextCursor === null ? 'no-chats' : 'rows';
}
