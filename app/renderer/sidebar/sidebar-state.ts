import type {
  Conversation,
  ConversationStatus,
} from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';

/** A list of chats: the pinned ones, those of a project, or those without a project. */
export interface SidebarSectionState {
  conversations: Conversation[];
  /** The number of chats in the group. It is known even before the chats have been loaded. */
  visibleCount: number;
  total: number;
  nextCursor: string | null;
  hasLoadedConversations: boolean;
  isLoading: boolean;
  isLoadingMore: boolean;
  error: string | null;
}

/** The user's projects and chats, with functions that load and change them. */
export interface SidebarState {
  projects: Project[];
  isLoading: boolean;
  projectsLoadFailed: boolean;
  loadProjects(options?: { fresh?: boolean }): Promise<void>;
  updateLinkedProject(project: Project): void;

  pinnedState: SidebarSectionState;
  pinnedConversations: Conversation[];
  /** The lists of chats by project ID. Chats without a project have the key `none`. */
  projectConversationStates: Readonly<Record<string, SidebarSectionState>>;
  loadedConversations: Conversation[];
  busyMap: Readonly<Record<string, boolean>>;
  /** Whether each chat's agent is waiting for a permission, by chat ID. */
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
    /** Lists only chats with this status. If it is missing, lists chats with any status. */
    status?: ConversationStatus,
  ): Promise<Conversation[]>;
}
