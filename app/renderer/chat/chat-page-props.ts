import type { ReactNode } from 'react';
import type { FindViewport } from '../conversation/find/find-viewport';
import type {
  ChatReach,
  DeploymentTool,
  FileViewer,
  SettingsSectionLink,
  SetupKickoff,
} from '../regions';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import type { Project } from '../services/cloud/projects/project';
import type { ProjectSurface } from '../services/placement/project-surface';
import type { SnapshotStore } from '../services/snapshot-store';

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
