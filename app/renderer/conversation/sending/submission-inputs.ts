import type { PermissionMode } from '../../../shared/permission-mode';
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import type { ContextPill } from '../pills/context-pill';
import type { FinalAnswerBlock } from '../rows/transcript-row';

/** A file in the composer. */
export interface PromptAttachment {
  _localId: string;
  filename: string;
  size: number;
  mime_type: string;
  status: 'uploading' | 'ready' | 'error';
  /** Known after the upload. */
  attachment_id?: string;
  _file?: File;
}

/** The model that Auto routing has selected for a prompt, and how it is paid for. */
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
  /** The model of the prompt that runs directly before this one, or null if no prompt precedes this one. */
  queuedBehind: ModelSelection | null;
}

/** A turn whose prompt is still being prepared. It can already be shown and stopped. */
export interface TurnPreparation {
  commandId: string;
  goal: string;
  startedAt: number;
  clickMonotonicMs?: number;
}

/** The values and functions that the rest of the chat page provides for sending prompts. */
export interface SubmissionInputs {
  model: {
    selection(): ModelSelection;
    lastingSelection(): ModelSelection | null;
    codingAgent(): string | null;
    /** Returns the permission mode for a new conversation. */
    permissionMode(): PermissionMode;
    /** Lets Auto routing select the model. */
    route?(request: RoutingRequest): Promise<AutoChoice | ModelSelection>;
  };
  attachments?: {
    list(): PromptAttachment[];
    /** Uploads the files that have not been uploaded yet. */
    prepare(conversationId: string, attachments: PromptAttachment[]): Promise<PromptAttachment[]>;
    markSubmitted(attachments: PromptAttachment[]): void;
    /** Puts the files of a prompt back into the composer if the prompt wasn't sent. */
    rollBack(attachments: PromptAttachment[]): void;
    clear(attachments: PromptAttachment[]): void;
    onSubmitted?(attachments: PromptAttachment[]): void;
  };
  pills?: {
    list(): ContextPill[];
    remove(ids: string[]): void;
    /** Hides the context items of a prompt that is being sent. They still count toward the composer's limits. */
    reserve(pills: ContextPill[]): void;
    /**
     * Releases the context items that `reserve` held for a prompt. With `restore`, they appear in the composer again.
     */
    settle(pills: ContextPill[], options: { restore: boolean }): void;
    /** Creates a context item that quotes an answer. Returns null if the answer has no text. */
    quoteAnswer(answer: {
      action: 'explain' | 'summarize' | 'review';
      messageId: string;
      text: string;
      blocks: FinalAnswerBlock[];
    }): ContextPill | null;
  };
  drafts?: {
    /** The key of the current chat's draft. */
    scopeKey: string | null;
    /** Adds a text to the draft with this key, even if another chat is open. */
    restore(scopeKey: string | null, text: string): void;
    keepApart?(commandId: string): void;
    rejoin?(): void;
  };
  /** Puts a canceled prompt back into the composer, with its files and context items. */
  putBack?(command: ActorCommand): void;
  checkout?: {
    bindingId: string | null;
    refresh?(): Promise<string | null>;
  };
  /** Waits until the prompt may be sent, or rejects with the reason why it can't be. */
  beforeSend?(text: string): Promise<void>;
  isHeldBack?(): boolean;
  /** Scrolls to a prompt after it was sent. */
  showSent?(command: ActorCommand): void;
  /**
   * Called while the turn is being prepared, so that the page can show it. Returns false if the page can't show it yet.
   */
  onTurnPreparing?(turn: TurnPreparation): boolean;
  onTurnPreparationFailed?(commandId: string): void;
  onWorkspaceProvisioningChange?(isProvisioning: boolean): void;
  clearFinishedBackgroundTasks?(): void;
  cancelAnnotations?(): Promise<void>;
}
