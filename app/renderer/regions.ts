import type { ReactNode } from 'react';
import type { AttachmentRecord } from './services/cloud/attachments/attachment-records';
import type { Conversation } from './services/cloud/conversations/conversation';
import type { SnapshotStore } from './services/snapshot-store';

/** What several screens share: the frame hands it from one to the other. */

/** Where a screen may send the user in the settings. */
export type SettingsSectionLink =
  'api-keys' | 'billing' | 'chatgpt-reconnect' | 'github-integration';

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
  isAgentBusy(): boolean;
  addSelectedTextPill(passage: PromptPassage): void;
}

export interface RailViewer {
  name: string;
  /** Gives the colour. */
  seed?: string;
  /** Its address; whoever draws it asks `useAccountAvatar` for the source. */
  picture?: string | null;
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
  latestUserText(): string | null;
  /** False while nobody sees the tool: it may rest. */
  isPanelActive: boolean;
  onPrefillPrompt(text: string): void;
  onAskAgent(prompt: string): void;
  isAgentBusy(): boolean;
  /** Takes a passage along with the next prompt. */
  onAddSelectedTextPill(passage: PromptPassage): void;
  /** Whoever is signed in; null for one without a name. */
  viewer: RailViewer | null;
  /** Holds null while no chat is there that could take marks. */
  pageMarking: Pick<SnapshotStore<PageMarking | null>, 'getSnapshot' | 'subscribe'>;
  /** Controls of the tool, for the panel's header. */
  onHeaderActionsChange(actions: ReactNode): void;
}

/** With these an agent works on what is published. */
export type DeploymentTool = 'publish_current_workspace' | 'update_deployment_environment';
