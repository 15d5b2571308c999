import type { ReactNode } from 'react';
import type { AttachmentRecord } from './services/cloud/attachments/attachment-records';
import type { Conversation } from './services/cloud/conversations/conversation';
import type { SnapshotStore } from './services/snapshot-store';

/** The places in the settings that other screens can open. */
export type SettingsSectionLink =
  'api-keys' | 'billing' | 'chatgpt-reconnect' | 'github-integration';

/** The first prompt of a new project's setup chat, which is sent automatically. */
export interface SetupKickoff {
  conversationId: string;
  message: string;
  clientMessageId: string;
}

/** What is known about a file besides its path. */
export interface FileMetadata {
  mimeType?: string;
  size?: number;
  contentHash?: string;
  /** Set if the file's content is an attachment of a conversation. */
  attachmentId?: string;
  conversationId?: string;
}

export interface WireframeReference {
  path?: string;
  title?: string;
  revision?: number | string;
}

/** Shows files in the side panel. Each function returns false if the file can't be shown there. */
export interface FileViewer {
  /** Opens a document. The heading to scroll to can be given as `hash` or at the end of `path`. */
  openDocument(path: string, hash?: string): boolean;
  /** Opens a file that a link refers to, at the line given by a hash such as "L42". */
  openFile(path: string, hash?: string): boolean;
  /** Opens a file that an agent has created, and whose type is known. */
  openPath(path: string, facts: FileMetadata): boolean;
  openAttachment(conversationId: string, attachment: AttachmentRecord): boolean;
  openWireframe(wireframe: WireframeReference): boolean;
  /** Loads the project's files again. */
  refreshProjectFiles(): void;
}

/** Lets the user annotate a web page in the side panel. The annotations are added to the next prompt. */
export interface PageAnnotationControl {
  phase: Pick<SnapshotStore<'idle' | 'picking' | 'preparing'>, 'getSnapshot' | 'subscribe'>;
  /** Starts annotating the page in this tab, or stops if it is in progress. */
  toggle(workspaceId: string, tabId: string): void;
}

/** A passage that is quoted in the next prompt. */
export interface PromptPassage {
  text: string;
  /** The ID of the message that contains the quoted passage. */
  messageId: string;
  blockId: string;
}

/** The functions with which the side panel can use the open chat. */
export interface ChatActions {
  pageMarking: PageAnnotationControl | null;
  /** Replaces the draft. */
  prefillPrompt(text: string): void;
  /** Sends the text as a prompt. */
  askAgent(prompt: string): void;
  isAgentBusy(): boolean;
  addSelectedTextPill(passage: PromptPassage): void;
}

export interface RailViewer {
  name: string;
  /** A text, such as the user's email address, from which the avatar's color is derived. */
  seed?: string;
  /** Pass this URL to `useAccountAvatar`, because an image element can't always load it directly. */
  picture?: string | null;
}

/** The properties of each tool in the side panel. */
export interface RightRailBodyProps {
  projectId: string | null;
  projectName: string | null;
  projectPath: string | null;
  /** The chat's ID if the project's files are on another computer, otherwise null. */
  remoteConversationId: string | null;
  conversationId: string | null;
  /** Null until it is loaded. */
  conversation: Conversation | null;
  /** Returns the user's last prompt in the chat. */
  latestUserText(): string | null;
  /** Whether the panel is visible. A hidden panel doesn't need to update. */
  isPanelActive: boolean;
  onPrefillPrompt(text: string): void;
  onAskAgent(prompt: string): void;
  isAgentBusy(): boolean;
  /** Quotes a passage in the next prompt. */
  onAddSelectedTextPill(passage: PromptPassage): void;
  /** The signed-in user; null if that user has no name. */
  viewer: RailViewer | null;
  pageMarking: Pick<SnapshotStore<PageAnnotationControl | null>, 'getSnapshot' | 'subscribe'>;
  onHeaderActionsChange(actions: ReactNode): void;
}

/** The tools with which agents publish a project or change its published app. */
export type DeploymentTool = 'publish_current_workspace' | 'update_deployment_environment';
