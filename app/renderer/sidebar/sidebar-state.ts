import type {
  Conversation,
  ConversationStatus,
} from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';

/** One list of chats: the pinned ones, a project's, or those without a project. */
export interface SidebarSectionState {
  conversations: Conversation[];
  /** How many the group has, for its badge while it is folded. */
  visibleCount: number;
  total: number;
  nextCursor: string | null;
  hasLoadedConversations: boolean;
  isLoading: boolean;
  isLoadingMore: boolean;
  error: string | null;
}

/** What the sidebar knows of the user's projects and chats, and how it reads more of them. */
export interface SidebarState {
  projects: Project[];
  isLoading: boolean;
  projectsLoadFailed: boolean;
  loadProjects(options?: { fresh?: boolean }): Promise<void>;
  updateLinkedProject(project: Project): void;

  pinnedState: SidebarSectionState;
  pinnedConversations: Conversation[];
  /** By project id; "none" holds the chats without a project. */
  projectConversationStates: Readonly<Record<string, SidebarSectionState>>;
  loadedConversations: Conversation[];
  busyMap: Readonly<Record<string, boolean>>;
  /** Which of the busy ones wait for somebody's permission. */
  awaitingMap: Readonly<Record<string, boolean>>;
  expandedProjectIds: string[];

  refreshSidebar(keys?: string[]): Promise<void>;
  retryPinnedRead(): Promise<void>;
  refreshConversationGroup(key: string): Promise<void>;
  loadConversationGroup(key: string, options?: { append?: boolean }): Promise<void>;
  loadMorePinnedConversations(): Promise<void>;
  ensureConversationGroupLoaded(key: string): Promise<void>;
  loadExpandedConversationGroup(key?: string): Promise<void>;

  togglePinnedConversation(conversationId: string): void;
  removeConversationFromSidebar(conversation: Pick<Conversation, 'id'>): void;
  removeProjectFromSidebar(projectId: string): void;
  listAllProjectConversations(
    projectId: string,
    /** Without one, chats of any status. */
    status?: ConversationStatus,
  ): Promise<Conversation[]>;
}
