import type { CreateProjectOptions } from '../projects/create-project-options';
import type { SettingsSectionLink } from '../screen-interfaces';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';
import type { AppRoute } from '../services/navigation/app-route';
import type { SnapshotStore } from '../services/snapshot-store';

/** A chat that is being created. The sidebar shows it until the chat appears in the loaded lists. */
export interface OptimisticChat {
  id: string;
  /** Null until the cloud service has created the chat. */
  conversationId: string | null;
  projectId: string | null;
  title: string;
}

export interface AppSidebarProps {
  activePage: AppRoute['page'];
  activeConversationId: string | null;
  activeConversationBusy: Pick<SnapshotStore<boolean>, 'subscribe' | 'getSnapshot'>;
  /** The project in which new chats are created. */
  activeProject: Project | null;
  optimisticChat: OptimisticChat | null;
  /** All lists are loaded again when this number increases. */
  sidebarRefreshKey: number;
  onSelectConversation(conversation: Conversation): void;
  onPrefetchConversation(conversationId: string): void;
  /** Opens the chat together with its changed files. */
  onOpenConversationChanges(conversation: Conversation): void;
  onNewConversation(project: Project | null): void;
  /** Called after a chat was deleted. */
  onDeleteConversation(conversationId: string): void;
  onSelectProject(project: Project | null): void;
  /** Called if removing the open project has failed, so that its page can be reopened. */
  onProjectKept(project: Project): void;
  onOpenProjectTab(project: Project): void;
  onShareProject(project: Project): void;
  onOpenSettings(target?: SettingsSectionLink): void;
  onOpenSearch(): void;
  onProjectUpdated(project: Project): void;
  /** Creates a project from a folder, and opens it. */
  onCreateProject(folderPath: string, options: CreateProjectOptions): Promise<Project>;
  /**
   * Set when the user has clicked a button on the home page to create or import a project. The sidebar then opens the
   * dialog for that.
   */
  projectRequest: 'new' | 'import' | null;
  onProjectRequestHandled(): void;
  confirm(message: string, confirmLabel: string): Promise<boolean>;
  /** `isEmpty` is null while it isn't known whether the user has any projects. */
  onEmptyWorkspaceChange(isEmpty: boolean | null): void;
  /** Reports the user's projects, or null while they are unknown. */
  onProjectsChange(projects: readonly Project[] | null): void;
  /**
   * If the projects couldn't be loaded, called with a function that loads them again. Called with null as soon as they
   * are available.
   */
  onProjectsUnreadable(retry: (() => void) | null): void;
}
