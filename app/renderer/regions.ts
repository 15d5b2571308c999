import type { ReactNode } from 'react';
import type { AttachmentRecord } from './services/cloud/attachments/attachment-records';
import type { Conversation } from './services/cloud/conversations/conversation';
import type { ProviderAvailability } from './services/cloud/credentials/model-selection';
import type { CredentialReadiness } from './services/cloud/credentials/provider-configuration';
import type { Project } from './services/cloud/projects/project';
import type { AppRoute } from './services/navigation/app-route';
import type { ProjectSurface } from './services/placement/project-surface';
import type { SnapshotStore } from './services/snapshot-store';

/** What the window's frame gives to each screen that it holds. */

export type SettingsSectionId =
  | 'account'
  | 'billing'
  | 'api-keys'
  | 'models'
  | 'preferences'
  | 'appearance'
  | 'shortcuts'
  | 'code-backup'
  | 'integrations'
  | 'archived-chats'
  | 'diagnostics';

/** Where a screen may send the user in the settings. */
export type SettingsSectionLink =
  'api-keys' | 'billing' | 'chatgpt-reconnect' | 'github-integration';

/** The user wants ChatGPT connected anew: the settings begin with that. */
export interface ReconnectRequest {
  /** Another number is another request. */
  id: number;
  onHandled(): void;
}

export interface SettingsPageProps {
  section: SettingsSectionId;
  onSectionChange(section: SettingsSectionId): void;
  /** The place in the sidebar for the list of sections; null until it is there. */
  navigationPlace: HTMLElement | null;
  onBackToChat(): void;
  reconnectRequest: ReconnectRequest | null;
  availableProviders: ProviderAvailability;
  /** Null until it is loaded. */
  readiness: CredentialReadiness | null;
  /** Reads anew with what the user can work, after keys or connected accounts have changed. */
  onCredentialStateChanged(): Promise<unknown>;
  /** Chats were brought back. */
  onConversationsChanged(): void;
}

/** The newest prompt of the chat on screen: it names a chat that has no title yet. */
export interface LatestUserTurn {
  conversationId: string | null;
  chatSessionKey: string;
  projectId: string | null;
  title: string | null;
  text: string | null;
  /** While the turn is being prepared. */
  commandId?: string;
}

/** The rows of a transcript that has only some of them on the page. */
export interface FindableRows {
  /**
   * All rows in their order, with how often each says the text, as far as its source tells. The
   * element is missing while the row is not on the page.
   */
  search(text: string): { key: string; count: number; element?: Element }[];
  /** Reads what is not there yet; false when it could not. */
  loadWhole(ending: AbortSignal): Promise<boolean>;
  /** Brings the row onto the page, and into sight. */
  reveal(key: string): void;
  /** Hears whenever other rows may be on the page. */
  subscribe(listener: () => void): () => void;
}

/** A chat that is being started: the sidebar shows it until its lists have it. */
export interface OptimisticChat {
  id: string;
  /** Null until it is made. */
  conversationId: string | null;
  projectId: string | null;
  title: string;
}

export interface CreateProjectOptions {
  /** Begins a chat that gets a preview running. */
  setupDevEnvironment: boolean;
  displayName?: string;
  /** Where the user wants its code kept. */
  sourceProvider?: 'vostrel' | 'github';
}

export interface AppSidebarProps {
  activePage: AppRoute['page'];
  activeConversationId: string | null;
  activeConversationBusy: boolean;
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

/** How the find bar reaches what it found. */
export interface FindViewport {
  revealRange(range: Range): void;
  /** Absent where everything is on the page. */
  rows?: FindableRows;
}

/** The prompt with which a new project's first chat begins by itself. */
export interface SetupKickoff {
  conversationId: string;
  message: string;
  clientMessageId: string;
}

/** What is known of a file besides its path. */
export interface FileFacts {
  mimeType?: string;
  size?: number;
  contentHash?: string;
  /** Given where the bytes lie in a conversation. */
  attachmentId?: string;
  conversationId?: string;
}

export interface WireframeFacts {
  path?: string;
  title?: string;
  revision?: number | string;
}

/** Shows files in the panel beside the chat. Each answers false when it has no place for the file. */
export interface FileViewer {
  /** Without a hash the link's own end says what to scroll to. */
  openDocument(path: string, hash?: string): boolean;
  /** A file that a link names, at the line that "L42" means. */
  openFile(path: string, hash?: string): boolean;
  /** A file that an agent made, and whose kind is known. */
  openPath(path: string, facts: FileFacts): boolean;
  openAttachment(conversationId: string, attachment: AttachmentRecord): boolean;
  openWireframe(wireframe: WireframeFacts): boolean;
  /** Reads the project's files anew. */
  refreshProjectFiles(): void;
}

/** Lets the user mark what a page beside the chat shows, for the next prompt. */
export interface PageMarking {
  phase: Pick<SnapshotStore<'idle' | 'picking' | 'preparing'>, 'getSnapshot' | 'subscribe'>;
  /** Begins in this tab, or ends where it goes on. */
  toggle(workspaceId: string, tabId: string): void;
}

/** What somebody has said beside the chat, for the next prompt. */
export interface PromptPassage {
  text: string;
  /** Where it stands. */
  messageId: string;
  blockId: string;
}

/** What the panel beside the chat may do in it. */
export interface ChatReach {
  /** Null where there is no in-app browser. */
  pageMarking: PageMarking | null;
  /** Takes the place of the draft. */
  prefillPrompt(text: string): void;
  /** Sends it as a prompt. */
  askAgent(prompt: string): void;
  addSelectedTextPill(passage: PromptPassage): void;
}

export interface RailViewer {
  name: string;
  /** Gives the colour. */
  seed?: string;
  /** Its address; whoever draws it asks `useAccountAvatar` for the source. */
  picture?: string | null;
}

/** Stands in the panel's header beside its tool. */
export interface RightRailHeaderMeta {
  kind: 'diff';
  additions: number;
  deletions: number;
}

/** What every tool of the panel beside the chat gets. */
export interface RightRailBodyProps {
  projectId: string | null;
  projectName: string | null;
  projectPath: string | null;
  /** Set when the project's files lie on another computer. */
  remoteConversationId: string | null;
  conversationId: string | null;
  /** Null until it is loaded. */
  conversation: Conversation | null;
  /** What the user has asked for last in that chat. */
  latestUserText: string | null;
  /** False while nobody sees the tool: it may rest. */
  isPanelActive: boolean;
  onPrefillPrompt(text: string): void;
  onAskAgent(prompt: string): void;
  /** Takes a passage along with the next prompt. */
  onAddSelectedTextPill(passage: PromptPassage): void;
  /** Whoever is signed in; null for one without a name. */
  viewer: RailViewer | null;
  /** Null while no chat is there that could take marks. */
  pageMarking: PageMarking | null;
  /** Null for nothing. */
  onHeaderMetaChange(meta: RightRailHeaderMeta | null): void;
  /** Controls of the tool, for the panel's header. */
  onHeaderActionsChange(actions: ReactNode): void;
}

/** With these an agent works on what is published. */
export type DeploymentTool = 'publish_current_workspace' | 'update_deployment_environment';

export interface ChatPageProps {
  /** Names this page: another key is another page. */
  chatSessionKey: string;
  /** Null for a new chat; a page that makes its conversation gets the id later. */
  conversationId: string | null;
  /** Else the settings lie over it. */
  isOnScreen: boolean;
  /** The panel beside the chat fills the page: only what concerns the next prompt is seen. */
  isPanelFullscreen: boolean;
  activeProject: Project | null;
  checkoutBindingId: string | null;
  projectSurface: ProjectSurface;
  isProjectFetching: boolean;
  retryProjectLoad(): void;
  availableProviders: ProviderAvailability;
  providersLoaded: boolean;
  latestUserTurnChannel: SnapshotStore<LatestUserTurn | null>;
  findViewportChannel: SnapshotStore<FindViewport | null>;
  chatReachChannel: SnapshotStore<ChatReach | null>;
  fileViewer: FileViewer;
  clearFinishedBackgroundTasks(): void;
  /** An agent has used the tool in this chat just now. */
  onDeploymentToolUsed(tool: DeploymentTool): void;
  /** Shows a page in the browser beside the chat; answers false when the chat has none. */
  openPage(url: string): Promise<boolean>;
  /** Where the project's app runs on this computer, while it does. */
  previewUrl: string | null;
  /** Given while the app has not run yet in the folder in which the chat goes on. */
  startPreview: (() => Promise<void>) | null;
  onConversationCreated(conversation: Conversation): void;
  onConversationUpdated(): void;
  onProjectUpdated(project: Project): void;
  onNewConversation(): void;
  onBusyChange(isBusy: boolean): void;
  onNavigateToSettings(target?: SettingsSectionLink): void;
  setupKickoff?: SetupKickoff | null;
  onSetupKickoffHandled?(conversationId: string, clientMessageId: string): void;
  /** The bar above the transcript. */
  headerSlot: ReactNode;
  /** Lies over the transcript. */
  chatOverlay: ReactNode;
}

export interface FindBarProps {
  isOpen: boolean;
  onClose(): void;
  viewport: FindViewport | null;
}

export interface PermissionOverlayProps {
  /** Null where no chat is on screen: then the first question of any chat shows. */
  activeConversationId: string | null;
}

/** Reads a conversation ahead of its opening; the protected one is never dropped for it. */
export type PrefetchConversation = (
  conversationId: string,
  getProtectedConversationId: () => string | null,
) => void;
