/*
 * Puts together the sidebar for a single open project: its header, the row for a new chat, and the
 * lists of pinned and recent chats. The sidebar state is narrowed to one lists object, which
 * decides between the chat lists and an error banner. Loading more goes back to the state: recent
 * chats are appended for the open project, while the pinned list repeats its read if that failed
 * and otherwise fetches its next page.
 */
import type { ReactNode } from 'react';
import { ErrorBanner } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import type { OptimisticChat } from '../app-sidebar-props';
import { useCollapsedSections } from '../collapsed-groups';
import { emptySectionState } from '../data/section-pages';
import type { SidebarState } from '../sidebar-state';
import { ChatLists } from './chat-lists';
import { NewChatRow } from './new-chat-row';
import { ProjectHeader, type ProjectHeaderProps } from './project-header';
import { areChatsUnavailable } from './visible-chats';
import './selector.css';

/**
 * Extends the header's props, so that everything not used here can be passed on to the header
 * unchanged.
 */
interface ProjectSelectorWorkspaceProps extends ProjectHeaderProps {
  state: SidebarState;
  optimisticChat: OptimisticChat | null;
  scroller: HTMLElement | null;
  /** Repeats all requests that have failed. */
  onRetry(): void;
  onNewConversation(project: Project | null): void;
  renderRow(conversation: Conversation, top: number): ReactNode;
}

/** Shows the open project with its chats. */
export function ProjectSelectorWorkspace({
  state,
  optimisticChat,
  scroller,
  onRetry,
  onNewConversation,
  renderRow,
  ...header
}: ProjectSelectorWorkspaceProps) {
  // Read from the rest props and not destructured above, because the header needs it as well.
  const { activeProject } = header;
  const { projects, projectsLoadFailed, pinnedState, projectConversationStates } = state;
  const sections = useCollapsedSections();
  // A failed load counts only if there are no projects to show. Even then, the header stays if a
  // project is open, and just the chats give way to the banner.
  const isUnreadable = projectsLoadFailed && projects.length === 0;
  // A project whose chats have no state yet gets an empty section, made with its known chat count.
  // Without an open project, that count is undefined.
  const lists = {
    activeProjectId: activeProject?.id ?? null,
    isLoadingProjects: state.isLoading,
    pinned: pinnedState,
    recent:
      projectConversationStates[activeProject?.id ?? ''] ??
      emptySectionState(activeProject?.conversation_count),
    optimisticChat,
  };
  return (
    <>
      {(activeProject || !isUnreadable) && (
        <>
          <ProjectHeader {...header} />
          <NewChatRow project={activeProject} onNewConversation={onNewConversation} />
        </>
      )}
      {isUnreadable || areChatsUnavailable(lists) ? (
        <ErrorBanner
          title="Chats are unavailable right now."
          action={{ label: 'Retry', onClick: onRetry }}
          className="sidebar__unavailable"
        />
      ) : (
        <ChatLists
          lists={lists}
          isPinnedCollapsed={sections.flags.pinned ?? false}
          scroller={scroller}
          renderRow={renderRow}
          onTogglePinned={() => sections.toggle('pinned')}
          onLoadMore={() =>
            activeProject && void state.loadConversationGroup(activeProject.id, { append: true })
          }
          onLoadMorePinned={() =>
            void (pinnedState.error ? state.retryPinnedRead() : state.loadMorePinnedConversations())
          }
        />
      )}
    </>
  );
}
