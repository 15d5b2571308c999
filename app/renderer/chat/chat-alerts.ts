/*
 * Turns the state of a chat into the ordered list of alerts above the composer. `buildChatAlerts`
 * takes one object with the sources, lets two helpers derive the alerts for paused prompts and
 * failed uploads, and builds or passes on the others itself. A source without a problem yields
 * null, and the nulls are removed at the end. Nothing is stored here, so the same sources give
 * equal alerts, and dismissal is left to the component that draws them.
 */
import type { ComposerAttachment } from '../attachments/composer-attachment';
import type { GitNotice } from '../changes/git-bar/git-notice';
import type { WorktreeRepairAction } from '../changes/git-bar/use-git-context-bar';
import type { BannerAction } from '../kit';
import type { ActorControl } from '../services/cloud/actors/actor-records';

/**
 * The list uses `id`, `tone` and `message` together as the React key. Changing one of them mounts
 * a new item and forgets that the old one was dismissed.
 */
export interface ChatAlert {
  id:
    | 'conversation-error'
    | 'lane-blocked'
    | 'chat-archived'
    | 'git-action'
    | 'worktree-missing'
    | 'runtime-status'
    | 'stop-progress'
    | 'model-change'
    | 'repeat-offer'
    | 'prompt-removed'
    | 'attachment-error'
    | 'attachment-warning'
    | 'coding-agent-error';
  message: string;
  tone: 'error' | 'warning' | 'info';
  action?: BannerAction;
  secondaryAction?: BannerAction;
  /** True by default. */
  dismissible?: boolean;
  /** Whether to show a loading indicator. By default, all alerts except errors show it. */
  loading?: boolean;
  /**
   * `provider` and `modelLabel` are read for the 'model-change' alert, which is drawn as a notice
   * instead of a banner.
   */
  provider?: string;
  modelLabel?: string;
  /**
   * Called after the item has hidden itself. Without it, dismissing still works, but no other code
   * learns of it.
   */
  onDismiss?(): void;
}

export interface AttachmentProblem {
  attachment: ComposerAttachment;
  message: string;
}

export interface AlertSources {
  conversationError: string | null;
  onDismissConversationError(): void;
  /**
   * Just the phase 'blocked' leads to an alert.
   */
  controlPhase: ActorControl['phase'] | undefined;
  isArchived: boolean;
  /** The latest message about the chat's checkout. */
  gitNotice: GitNotice | null;
  worktreeRepair: WorktreeRepairAction | null;
  /**
   * Has no ID, because `buildChatAlerts` sets it.
   */
  runtimeStatus: Omit<ChatAlert, 'id'> | null;
  stopProgress: ChatAlert | null;
  modelChange: { label: string; provider: string } | null;
  repeatOffer?: ChatAlert | null;
  removedPrompts?: ChatAlert | null;
  failedAttachments: readonly AttachmentProblem[];
  partialAttachments: readonly AttachmentProblem[];
  onRetryAttachment(localId: string): void;
  codingAgentError: string | null;
}

/**
 * Joins the problems into one line. With the separator ' — ', the file `a.txt` and the message
 * 'Lost.' become 'a.txt — Lost.'. If the attachment is marked as lost, its message stands alone
 * without the file name.
 */
const joinMessages = (troubles: readonly AttachmentProblem[], separator: string) =>
  troubles
    .map(({ attachment: { filename, isLost }, message }) =>
      isLost ? message : `${filename}${separator}${message}`,
    )
    .join(' ');

function createAttachmentError({
  failedAttachments,
  onRetryAttachment,
}: AlertSources): ChatAlert | null {
  if (failedAttachments.length === 0) return null;
  // A retry needs the file's content, so attachments without a `File` stay in the message but are
  // left out of the retry. If none has one, the alert gets no Retry button.
  const retryable = failedAttachments.filter(({ attachment }) => attachment._file);
  const retry = () => {
    for (const { attachment } of retryable) onRetryAttachment(attachment._localId);
  };
  return {
    id: 'attachment-error',
    message: joinMessages(failedAttachments, ' — '),
    tone: 'error',
    ...(retryable.length > 0 && { action: { label: 'Retry', onClick: retry } }),
  };
}

/** Explains why the queued prompts of a chat are paused. Returns null if they aren't. */
function createPauseAlert({ controlPhase, isArchived }: AlertSources): ChatAlert | null {
  if (controlPhase !== 'blocked') return null;
  // Being archived matters only within a blocked chat. An archived chat that isn't blocked gets no
  // alert here.
  if (isArchived) {
    // `loading` must be false, because an info alert would otherwise show the indicator. The error
    // below gets that by default.
    return {
      id: 'chat-archived',
      message:
        'This chat is archived. To continue with its queued messages, send a new message in this chat.',
      tone: 'info',
      dismissible: false,
      loading: false,
    };
  }
  return {
    id: 'lane-blocked',
    message:
      'This chat paused after a connection problem. Vostrel is checking whether it can safely continue.',
    tone: 'error',
    dismissible: false,
  };
}

/** Creates the alerts that are shown above the composer, in a fixed order. */
export function buildChatAlerts(sources: AlertSources): ChatAlert[] {
  const { conversationError, runtimeStatus, modelChange, partialAttachments } = sources;
  // The order of this array is the order on the screen. The order within the spreads matters too:
  // the ID after `...runtimeStatus` and `loading` after `...gitNotice` override what the source
  // contains, whereas `worktreeRepair` could override the label in front of it.
  const alerts: (ChatAlert | null)[] = [
    // Hides the conversation's error if the alert about the agent runtime already contains the same message.
    conversationError === null || runtimeStatus?.message.includes(conversationError)
      ? null
      : {
          id: 'conversation-error',
          message: conversationError,
          tone: 'error',
          onDismiss: sources.onDismissConversationError,
        },
    createPauseAlert(sources),
    sources.gitNotice && { id: 'git-action', ...sources.gitNotice, loading: false },
    sources.worktreeRepair && {
      id: 'worktree-missing',
      message: 'This chat’s worktree is missing.',
      tone: 'error',
      action: { label: 'Repair worktree', ...sources.worktreeRepair },
      dismissible: false,
    },
    runtimeStatus && { ...runtimeStatus, id: 'runtime-status' },
    sources.stopProgress,
    modelChange && {
      id: 'model-change',
      message: `Model changed to ${modelChange.label}`,
      tone: 'info',
      modelLabel: modelChange.label,
      provider: modelChange.provider,
      dismissible: false,
      loading: false,
    },
    sources.repeatOffer ?? null,
    sources.removedPrompts ?? null,
    createAttachmentError(sources),
    partialAttachments.length === 0
      ? null
      : {
          id: 'attachment-warning',
          message: joinMessages(partialAttachments, ' — Partly processed: '),
          tone: 'warning',
          dismissible: false,
          loading: false,
        },
    sources.codingAgentError === null
      ? null
      : { id: 'coding-agent-error', message: sources.codingAgentError, tone: 'error' },
  ];
  return alerts.filter((alert) => alert !== null);
}
