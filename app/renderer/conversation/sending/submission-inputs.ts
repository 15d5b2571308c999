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
  /** The model of the prompt that this one waits for. */
  queuedBehind: ModelSelection | null;
}

/** A turn that is being prepared. It can already be shown, and still be stopped. */
export interface TurnPreparation {
  commandId: string;
  goal: string;
  startedAt: number;
  clickMonotonicMs?: number;
}

/** What other parts of the window contribute to a prompt. If a part is absent, its step is skipped. */
export interface SubmissionInputs {
  model: {
    selection(): ModelSelection;
    /** The model for the conversation to keep, or null while there is no AI to choose. */
    lastingSelection(): ModelSelection | null;
    codingAgent(): string | null;
    /** For conversations that the prompt creates. */
    permissionMode(): PermissionMode;
    /** Selects the model by Auto routing. */
    route?(request: RoutingRequest): Promise<AutoChoice | ModelSelection>;
  };
  attachments?: {
    list(): PromptAttachment[];
    /** Uploads the files that have not been uploaded yet. */
    prepare(conversationId: string, attachments: PromptAttachment[]): Promise<PromptAttachment[]>;
    markSubmitted(attachments: PromptAttachment[]): void;
    /** Returns the files to the composer, because their prompt was not sent. */
    rollBack(attachments: PromptAttachment[]): void;
    clear(attachments: PromptAttachment[]): void;
    onSubmitted?(attachments: PromptAttachment[]): void;
  };
  pills?: {
    list(): ContextPill[];
    remove(ids: string[]): void;
    /** Reserves space for items whose prompt is being sent. They are hidden, but still count toward the limits. */
    reserve(pills: ContextPill[]): void;
    /** Ends a reservation. Restored items return to the chat that they belong to, even if another one is open. */
    settle(pills: ContextPill[], options: { restore: boolean }): void;
    /** Returns null for an answer without text. */
    quoteAnswer(answer: {
      action: 'explain' | 'summarize' | 'review';
      messageId: string;
      text: string;
      blocks: FinalAnswerBlock[];
    }): ContextPill | null;
  };
  drafts?: {
    /** Identifies the draft that a text belongs to. */
    scopeKey: string | null;
    /** Returns a text to the draft that it came from, even if another one is open. */
    restore(scopeKey: string | null, text: string): void;
    /**
     * Called when a prompt is going to create a conversation. Whatever the user writes from then on belongs to that
     * conversation.
     */
    keepApart?(commandId: string): void;
    /** Called when the conversation was created, or will not be created. */
    rejoin?(): void;
  };
  /** Returns a prompt that was sent to the composer, with its files and context items. */
  putBack?(command: ActorCommand): void;
  checkout?: {
    bindingId: string | null;
    refresh?(): Promise<string | null>;
  };
  /** A last check before a prompt is sent. It may wait, or reject to keep the prompt from being sent. */
  beforeSend?(text: string): Promise<void>;
  /** Whether `beforeSend` would make a prompt wait now. */
  isHeldBack?(): boolean;
  /** Scrolls to a prompt that was just sent, so that its answer becomes visible. */
  showSent?(command: ActorCommand): void;
  /** Returns false if the turn must not be shown before it has begun. */
  onTurnPreparing?(turn: TurnPreparation): boolean;
  onTurnPreparationFailed?(commandId: string): void;
  onWorkspaceProvisioningChange?(isProvisioning: boolean): void;
  clearFinishedBackgroundTasks?(): void;
  /** Ends the annotation of a web page, before a prompt is sent to the running turn. */
  cancelAnnotations?(): Promise<void>;
}
