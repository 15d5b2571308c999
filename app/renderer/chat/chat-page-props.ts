import type { ReactNode } from 'react';
import type { FindViewport } from '../conversation/find/find-viewport';
import type {
  ChatActions,
  DeploymentTool,
  FileViewer,
  SettingsSectionLink,
  SetupKickoff,
} from '../screen-interfaces';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import type { Project } from '../services/cloud/projects/project';
import type { ProjectSurface } from '../services/placement/project-surface';
import type { SnapshotStore } from '../services/snapshot-store';

/** The latest prompt of the open chat. The sidebar uses it as the name of a chat without a title. */
export interface LatestUserTurn {
  conversationId: string | null;
  chatSessionKey: string;
  projectId: string | null;
  title: string | null;
  text: string | null;
  /** The ID of the command that sent the prompt. Only set while the turn is being prepared. */
  commandId?: string;
}

export interface ChatPageProps {
  /** Identifies the chat page. Changes when the user opens another chat. */
  chatSessionKey: string;
  /** The ID of the conversation, or null for a new chat until its conversation has been created. */
  conversationId: string | null;
  /** Whether the page is on the screen, and not covered by the settings. */
  isOnScreen: boolean;
  /** Whether the side panel covers the transcript. The composer stays visible. */
  isPanelFullscreen: boolean;
  activeProject: Project | null;
  checkoutBindingId: string | null;
  projectSurface: ProjectSurface;
  retryProjectLoad(): void;
  availableProviders: ProviderAvailability;
  providersLoaded: boolean;
  latestUserTurnChannel: SnapshotStore<LatestUserTurn | null>;
  findViewportChannel: SnapshotStore<FindViewport | null>;
  chatActionsStore: SnapshotStore<ChatActions | null>;
  fileViewer: FileViewer;
  clearFinishedBackgroundTasks(): void;
  /** Called when an agent in this chat has used a deployment tool. */
  onDeploymentToolUsed(tool: DeploymentTool): void;
  /** Shows a page in the browser of the side panel. Resolves to false if the chat has no browser. */
  openPage(url: string): Promise<boolean>;
  /** The URL at which the project's app is running on this computer, or null. */
  previewUrl: string | null;
  /** Starts the project's app in the chat's folder. Null if the app is already running. */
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
  /** An element in front of the transcript, such as the search bar. */
  chatOverlay: ReactNode;
}
