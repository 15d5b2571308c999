import type { CreateProjectOptions } from '../projects/create-project-options';
import type { SettingsSectionLink } from '../regions';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';
import type { AppRoute } from '../services/navigation/app-route';
import type { SnapshotStore } from '../services/snapshot-store';

/** A chat that is being started: the sidebar shows it until its lists have it. */
export interface OptimisticChat {
  id: string;
  /** Null until it is made. */
  conversationId: string | null;
  projectId: string | null;
  title: string;
}

export interface AppSidebarProps {
  activePage: AppRoute['page'];
  activeConversationId: string | null;
  activeConversationBusy: Pick<SnapshotStore<boolean>, 'subscribe' | 'getSnapshot'>;
  /** The one for new chats. */
  activeProject: Project | null;
  optimisticChat: OptimisticChat | null;
  /** Grows whenever the lists may have changed. */
  sidebarRefreshKey: number;
  onSelectConversation(conversation: Conversation): void;
  onPrefetchConversation(conversationId: string): void;
  /** Opens the chat with what has changed in its files. */
  onOpenConversationChanges(conversation: Conversation): void;
  onNewConversation(project: Project | null): void;
  /** The chat is gone. */
  onDeleteConversation(conversationId: string): void;
  onSelectProject(project: Project | null): void;
  /** It was left to be removed, and could not be. */
  onProjectKept(project: Project): void;
  onOpenProjectTab(project: Project): void;
  onShareProject(project: Project): void;
  onOpenSettings(target?: SettingsSectionLink): void;
  onOpenSearch(): void;
  onProjectUpdated(project: Project): void;
  /** Makes a project of a folder, and opens it. */
  onCreateProject(folderPath: string, options: CreateProjectOptions): Promise<Project>;
  /** What the home page asks for. */
  projectRequest: 'new' | 'import' | null;
  onProjectRequestHandled(): void;
  confirm(message: string, confirmLabel: string): Promise<boolean>;
  /** Hears null while nobody knows. */
  onEmptyWorkspaceChange(isEmpty: boolean | null): void;
  /** Hears null while nobody knows. */
  onProjectsChange(projects: readonly Project[] | null): void;
  /** Hears how to read the projects again when they could not be read and none is known. */
  onProjectsUnreadable(retry: (() => void) | null): void;
}
