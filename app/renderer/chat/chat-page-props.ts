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

/** The latest prompt in the open chat. A chat without a title is named after it. */
export interface LatestUserTurn {
  conversationId: string | null;
  chatSessionKey: string;
  projectId: string | null;
  title: string | null;
  text: string | null;
  /** Set while the turn is being prepared. */
  commandId?: string;
}

export interface ChatPageProps {
  /** Identifies the page. A new key means a new page. */
  chatSessionKey: string;
  /** Null for a new chat. The page gets the ID after it has created the conversation. */
  conversationId: string | null;
  /** False if the settings cover the page. */
  isOnScreen: boolean;
  /** Whether the side panel is in full screen and covers the chat, except for the controls below the transcript. */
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
  /** Called when an agent has just used the tool in this chat. */
  onDeploymentToolUsed(tool: DeploymentTool): void;
  /** Shows a page in the browser of the side panel. Resolves to false if the chat has no browser. */
  openPage(url: string): Promise<boolean>;
  /** The URL at which the project's app is running on this computer, or null. */
  previewUrl: string | null;
  /** Starts the project's app in the folder in which the chat works. Null if it has already been started there. */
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
  /** Shown on top of the transcript. */
  chatOverlay: ReactNode;
}
