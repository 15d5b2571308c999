/*
 * Derives what the sidebar shows from the state of the pinned and recent lists and a chat that is
 * being started. The functions are pure, and the other two both ask shownOptimisticChat first or
 * last, so a chat being started counts as content: it rules out the error and gives 'rows'.
 */
import type { OptimisticChat } from '../app-sidebar-props';
import type { SidebarSectionState } from '../sidebar-state';

export interface ChatLists {
  /** Null without one. */
  activeProjectId: string | null;
  isLoadingProjects: boolean;
  pinned: SidebarSectionState;
  recent: SidebarSectionState;
  optimisticChat: OptimisticChat | null;
}

/**
 * A list is settled once it has loaded or failed; until then it may still bring rows.
 */
const isKnown = ({ hasLoadedConversations, error }: SidebarSectionState) =>
  hasLoadedConversations || error !== null;

/** The chat that is being started, until one of the lists has it. */
export function shownOptimisticChat(lists: ChatLists): OptimisticChat | null {
  const { optimisticChat: chat, activeProjectId, pinned, recent } = lists;
  if (!chat || chat.projectId !== activeProjectId) return null;
  // Both lists are searched, as a chat that is already pinned would otherwise appear twice.
  const isListed = [pinned, recent].some(({ conversations }) =>
    conversations.some(({ id }) => id === chat.conversationId),
  );
  return isListed ? null : chat;
}

export function areChatsUnavailable(lists: ChatLists): boolean {
  const { activeProjectId, pinned, recent } = lists;
  return (
    activeProjectId !== null &&
    isKnown(pinned) &&
    isKnown(recent) &&
    (pinned.error !== null || recent.error !== null) &&
    pinned.conversations.length + recent.conversations.length === 0 &&
    !shownOptimisticChat(lists)
  );
}

/** What stands under "Recents": rows, or a word in their place. */
export function recentsView(
  lists: ChatLists,
): 'nothing' | 'no-project' | 'loading' | 'no-chats' | 'rows' {
  const { activeProjectId, isLoadingProjects, recent } = lists;
  if (shownOptimisticChat(lists)) return 'rows';
  if (activeProjectId === null) return isLoadingProjects ? 'nothing' : 'no-project';
  // Only the first read counts as loading, so a list that has loaded keeps its rows during a later
  // one.
  if (recent.isLoading && !recent.hasLoadedConversations) return 'loading';
  if (recent.conversations.length > 0) return 'rows';
  // Neither 'no-chats' nor rows would be true after a failed read without any.
  if (recent.error !== null) return 'nothing';
  // An empty page with a cursor has more to read, so it doesn't mean that there are no chats.
  return recent.nextCursor === null ? 'no-chats' : 'rows';
}
