import type { ReactNode } from 'react';
import type { PermissionMode } from '../../shared/permission-mode';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import type { ContextPill } from '../conversation/pills/context-pill';
import type { SendFacts } from '../conversation/sending/send-obstacles';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import type {
  ModelSelection,
  ProviderAvailability,
} from '../services/cloud/credentials/model-selection';
import type { AutoRouteOption } from './models/auto-route-option';
import type { ContextUsage } from './settings/context-usage';

export interface FilesSelectedOptions {
  deferUpload?: boolean;
  /** The one of the files that a long pasted text became. */
  pastedTextFile?: File;
}

/** All that the chat page tells the composer. What is absent is not offered. */
export interface ChatInputProps {
  /** Sends or queues; rejects when the prompt was not taken. */
  onSubmit(text: string, clickMonotonicMs: number): Promise<void>;
  onSteer?(text: string): Promise<void>;
  isSteerReady?: boolean;
  onCancel?(): void;
  /** What speaks against a prompt in this chat. */
  sendFacts?: SendFacts;
  isThinking?: boolean;
  /** A turn is running. */
  showStopButton?: boolean;
  isStopping?: boolean;
  fullWidth?: boolean;
  compact?: boolean;
  sessionId?: string | null;

  attachments?: ComposerAttachment[];
  /** False, also later, says that the files were not taken. */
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
  /** The host is not connected. */
  hostControlsDisabled?: boolean;
  /** The host is somebody else, who alone says how agents work there. */
  isForHost?: boolean;

  contextPills?: ContextPill[];
  onRemoveContextPill?(id: string): void;
  onUpdateSelectedTextComment?(id: string, comment: string): boolean;
  contextUsage?: ContextUsage | null;

  footer?: ReactNode;
  placeholderText?: string;
  /** Names the chat for what is kept of its texts. */
  textPlace?: string;
  initialDraft?: string;
  onDraftChange?(text: string): void;
  onRecallQueuedMessage?(): Promise<string | null>;
  autoFocus?: boolean;
  /** Each change puts the cursor into the editor. */
  focusRequestKey?: number;
  /** Each change starts or stops dictation. */
  dictationRequestKey?: number;
}
