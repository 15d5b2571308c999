import type { PermissionMode } from '../../../shared/permission-mode';
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import type { ContextPill } from '../pills/context-pill';
import type { FinalAnswerBlock } from '../rows/transcript-row';

/** A file that the composer holds. */
export interface PromptAttachment {
  _localId: string;
  filename: string;
  size: number;
  mime_type: string;
  status: 'uploading' | 'ready' | 'error';
  /** Known once it has been uploaded. */
  attachment_id?: string;
  _file?: File;
}

/** The model that Auto routing chose for one prompt, and who pays for it. */
export interface AutoChoice {
  model_selection: ModelSelection;
  funding_kind: string;
  credential_provider?: string;
  routing_classifier?: string;
  decision_id?: string;
  coding_executor?: string | null;
}

export interface RoutingRequest {
  conversationId: string;
  content: string;
  mimeTypes: string[];
  commandId: string;
  context: {
    attachment_filenames: string[];
    context_pills: unknown[];
    default_coding_executor: string | null;
    command_kind: 'send' | 'interrupt';
    expected_active_command_id: string | null;
    target_command_id: null;
  };
  /** Of the prompt that this one waits behind. */
  queuedBehind: ModelSelection | null;
}

/** A turn that is being prepared: it can be shown at once, and still be cancelled. */
export interface TurnPreparation {
  commandId: string;
  goal: string;
  startedAt: number;
  clickMonotonicMs?: number;
}

/** What each part of the window brings to a prompt. A step whose part is absent is left out. */
export interface SubmissionInputs {
  model: {
    selection(): ModelSelection;
    /** For the conversation to keep; null as long as there is no AI to choose. */
    lastingSelection(): ModelSelection | null;
    codingAgent(): string | null;
    /** Of conversations that the prompt begins. */
    permissionMode(): PermissionMode;
    /** Auto routing. */
    route?(request: RoutingRequest): Promise<AutoChoice | ModelSelection>;
  };
  attachments?: {
    list(): PromptAttachment[];
    /** Uploads what is not there yet. */
    prepare(conversationId: string, attachments: PromptAttachment[]): Promise<PromptAttachment[]>;
    markSubmitted(attachments: PromptAttachment[]): void;
    /** The prompt did not leave: they are the next one's again. */
    rollBack(attachments: PromptAttachment[]): void;
    clear(attachments: PromptAttachment[]): void;
    onSubmitted?(attachments: PromptAttachment[]): void;
  };
  pills?: {
    list(): ContextPill[];
    remove(ids: string[]): void;
    /** Held for a send in flight: hidden from the composer, but still counted. */
    reserve(pills: ContextPill[]): void;
    /** Restored pills are back in the chat that they belong to, whatever is open by then. */
    settle(pills: ContextPill[], options: { restore: boolean }): void;
    /** Null for an answer without text. */
    quoteAnswer(answer: {
      action: 'explain' | 'summarize' | 'review';
      messageId: string;
      text: string;
      blocks: FinalAnswerBlock[];
    }): ContextPill | null;
  };
  drafts?: {
    /** Names the draft that a text belongs to. */
    scopeKey: string | null;
    /** Into the draft that the text came from, whatever is open by then. */
    restore(scopeKey: string | null, text: string): void;
    /** The prompt is to make a conversation, which gets all that the user writes from now on. */
    keepApart?(commandId: string): void;
    /** It has been made, or will not be. */
    rejoin?(): void;
  };
  /** A prompt that was sent, with all that went along, into the composer again. */
  putBack?(command: ActorCommand): void;
  checkout?: {
    bindingId: string | null;
    refresh?(): Promise<string | null>;
  };
  /** A last gate; throwing keeps the prompt back. */
  beforeSend?(text: string): Promise<void>;
  /** Whether that gate is closed now. */
  isHeldBack?(): boolean;
  /** Brings what becomes of a prompt that has just left into sight. */
  showSent?(command: ActorCommand): void;
  /** False declines to show the turn before it has begun. */
  onTurnPreparing?(turn: TurnPreparation): boolean;
  onTurnPreparationFailed?(commandId: string): void;
  onWorkspaceProvisioningChange?(isProvisioning: boolean): void;
  clearFinishedBackgroundTasks?(): void;
  /** Ends the marking of a page, before a prompt goes into the running turn. */
  cancelAnnotations?(): Promise<void>;
}
