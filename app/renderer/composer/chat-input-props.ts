import type { ReactNode } from 'react';
import type { PermissionMode } from '../../shared/permission-mode';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import type { ContextPill } from '../conversation/pills/context-pill';
import type { SendConditions } from '../conversation/sending/send-obstacles';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import type {
  ModelSelection,
  ProviderAvailability,
} from '../services/cloud/credentials/model-selection';
import type { AutoRouteOption } from './models/auto-route-option';
import type { ContextUsage } from './settings/context-usage';

export interface FilesSelectedOptions {
  deferUpload?: boolean;
  /** The selected file that was created from a long pasted text, if there is one. */
  pastedTextFile?: File;
}

/** Everything that the chat page passes to the composer. A control is hidden if its properties are missing. */
export interface ChatInputProps {
  /** Sends or queues the prompt. Rejects if the prompt was not accepted. */
  onSubmit(text: string, clickMonotonicMs: number): Promise<void>;
  onSteer?(text: string): Promise<void>;
  isSteerReady?: boolean;
  onCancel?(): void;
  /** The state of the chat that may prevent the user from sending a prompt. */
  sendFacts?: SendConditions;
  isThinking?: boolean;
  /** Whether to show the stop button, which is necessary while a turn is running. */
  showStopButton?: boolean;
  isStopping?: boolean;
  fullWidth?: boolean;
  compact?: boolean;
  sessionId?: string | null;

  attachments?: ComposerAttachment[];
  /** Called with the files that the user has added. Returns or resolves to false if they were not accepted. */
  onFilesSelected?(files: File[], options?: FilesSelectedOptions): boolean | Promise<boolean>;
  onRemoveAttachment?(reference: string): void;
  onOpenAttachment?(attachment: AttachmentRecord): void;

  modelSelection?: ModelSelection;
  availableProviders?: ProviderAvailability;
  onModelChange?(selection: ModelSelection): void;
  localAutoRoute?: AutoRouteOption;
  onManagedCreditsRefresh?(): void;
  isFreePlan?: boolean;
  onConnectProvider?(provider: string): void;
  onOpenBilling?(): void;
  permissionMode?: PermissionMode;
  onPermissionModeChange?(mode: PermissionMode): void;
  isPermissionModeSaving?: boolean;
  /** Whether the user can't change the model and the permission mode at the moment. */
  hostControlsDisabled?: boolean;
  isForHost?: boolean;

  contextPills?: ContextPill[];
  onRemoveContextPill?(id: string): void;
  onUpdateSelectedTextComment?(id: string, comment: string): boolean;
  contextUsage?: ContextUsage | null;

  footer?: ReactNode;
  placeholderText?: string;
  /** The key under which the chat's unsent text is stored. */
  textPlace?: string;
  initialDraft?: string;
  onDraftChange?(text: string): void;
  onRecallQueuedMessage?(): Promise<string | null>;
  autoFocus?: boolean;
  /** Each change of this number focuses the editor. */
  focusRequestKey?: number;
  /** Each change of this number starts dictation, or stops it if it is already running. */
  dictationRequestKey?: number;
}
