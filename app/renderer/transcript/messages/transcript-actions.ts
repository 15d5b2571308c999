import { createContext, useContext } from 'react';
import type { AttachmentSource } from '../../attachments/composer-attachment';
import type { SelectedTextPill } from '../../conversation/pills/context-pill';
import type { WireframeRef } from '../../conversation/rows/timeline-block';
import type { ResolvedAuthor } from '../../conversation/thread/chat-thread';
import type { SettingsSectionLink } from '../../regions';
import type { CatalogModel } from '../../services/cloud/credentials/model-selection';
import type { FileExistence } from '../markdown/file-existence';
import type { MarkdownOptions } from '../markdown/markdown-options';

/** What is known of a document besides its path. */
export interface ArtifactOpenOptions {
  mimeType?: string;
  size?: number;
  attachmentId?: string;
  conversationId?: string;
  contentHash?: string;
}

/**
 * What the rows of a transcript can do, and what they ask of the page. One record for all rows that
 * stays the same while they change; what is absent is not offered.
 */
export interface TranscriptActions
  extends Partial<AttachmentSource>,
    Pick<MarkdownOptions, 'onOpenDocument' | 'onOpenFile' | 'projectPath'> {
  /** Absent while a new chat has none. */
  conversationId?: string;
  fileExists?: FileExistence;
  modelCatalog?: readonly CatalogModel[];
  /** Given in shared chats. */
  resolvePromptAuthor?(authorId: string): ResolvedAuthor;
  onOpenArtifact?(path: string, options: ArtifactOpenOptions): void;
  onOpenArtifactWith?(path: string, options: ArtifactOpenOptions): Promise<void>;
  onOpenWireframe?(wireframe: WireframeRef): void;
  onOpenSettings?(section: SettingsSectionLink): void;
  /** Sends a prompt again that did not arrive, or asks for the whole turn again. */
  onRetryMessage?(turnId: string): Promise<void>;
  /** Takes a prompt that did not arrive out of the chat. */
  onDismissPrompt?(commandId: string): void;
  /** The same, with all that it had into the composer. */
  onEditPrompt?(commandId: string): Promise<void>;
  /** Rejects when the edited prompt was not taken. */
  onResubmitMessage?(text: string, editedCommandId: string): Promise<void>;
  onAddSelectedTextPill?(pill: SelectedTextPill): boolean;
  onUpdateSelectedTextComment?(id: string, comment: string): boolean;
}

const ActionsContext = createContext<TranscriptActions>({});
export const TranscriptActionsProvider = ActionsContext.Provider;
export const useTranscriptActions = (): TranscriptActions => useContext(ActionsContext);
