import { createContext, useContext } from 'react';
import type { AttachmentSource } from '../../attachments/composer-attachment';
import type { SelectedTextPill } from '../../conversation/pills/context-pill';
import type { WireframeRef } from '../../conversation/rows/timeline-block';
import type { ResolvedAuthor } from '../../conversation/thread/chat-thread';
import type { SettingsSectionLink } from '../../screen-interfaces';
import type { CatalogModel } from '../../services/cloud/credentials/model-selection';
import type { FileExistenceCheck } from '../markdown/file-existence';
import type { MarkdownOptions } from '../markdown/markdown-options';

/** Additional information about a document that is opened. */
export interface ArtifactOpenOptions {
  mimeType?: string;
  size?: number;
  attachmentId?: string;
  conversationId?: string;
  contentHash?: string;
}

/**
 * The functions and data that the chat page provides for the messages. Buttons whose function is missing aren't shown.
 * Pass the same object each time, because all messages are rendered again when it changes.
 */
export interface TranscriptActions
  extends Partial<AttachmentSource>,
    Pick<MarkdownOptions, 'onOpenDocument' | 'onOpenFile' | 'projectPath'> {
  /** The ID of the conversation. Undefined for a new chat until it has one. */
  conversationId?: string;
  fileExists?: FileExistenceCheck;
  modelCatalog?: readonly CatalogModel[];
  /** Returns the name and avatar of a prompt's author. Only set in shared chats. */
  resolvePromptAuthor?(authorId: string): ResolvedAuthor;
  onOpenArtifact?(path: string, options: ArtifactOpenOptions): void;
  onOpenArtifactWith?(path: string, options: ArtifactOpenOptions): Promise<void>;
  onOpenWireframe?(wireframe: WireframeRef): void;
  onOpenSettings?(section: SettingsSectionLink): void;
  /** If the turn's prompt couldn't be sent, sends it again. Otherwise, repeats the whole turn. */
  onRetryMessage?(turnId: string): Promise<void>;
  /** Removes a failed prompt from the chat. */
  onDismissPrompt?(commandId: string): void;
  /** Removes a failed prompt from the chat, and puts its text and attachments into the composer. */
  onEditPrompt?(commandId: string): Promise<void>;
  /** Sends an edited prompt. Rejects if the prompt couldn't be sent. */
  onResubmitMessage?(text: string, editedCommandId: string): Promise<void>;
  onAddSelectedTextPill?(pill: SelectedTextPill): boolean;
  onUpdateSelectedTextComment?(id: string, comment: string): boolean;
}

const ActionsContext = createContext<TranscriptActions>({});
export const TranscriptActionsProvider = ActionsContext.Provider;
export const useTranscriptActions = (): TranscriptActions => useContext(ActionsContext);
