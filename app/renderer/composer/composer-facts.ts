import type { ComposerAttachment } from '../attachments/composer-attachment';
import { type ContextPill, hasSubstantiveContextPill } from '../conversation/pills/context-pill';
import {
  getSendBlockReason,
  getTypingBlockReason,
  type SendConditions,
} from '../conversation/sending/send-obstacles';

export const MAX_ATTACHMENTS = 20;

/** Everything that determines what the user can do in the composer. */
export interface ComposerConditions {
  hasText: boolean;
  attachments: readonly ComposerAttachment[];
  contextPills: readonly ContextPill[];
  /** The state of the chat that can prevent the user from sending a prompt. */
  chat: SendConditions;
  /** Whether files can be attached, which requires the agent runtime. */
  takesFiles: boolean;
  /** Whether the previous prompt has not been accepted yet. */
  isSubmitting: boolean;
  isTurnRunning: boolean;
  takesSteers: boolean;
  isSteerReady: boolean;
}

/** What the user can do in the composer at the moment. */
export interface ComposerStatus extends ComposerConditions {
  /** Why the text field is disabled; undefined if it isn't. */
  lockedReason: string | undefined;
  isTextDisabled: boolean;
  /** Whether the chat currently accepts no prompt at all, regardless of its text. */
  isSendBlocked: boolean;
  areAttachmentsBusy: boolean;
  hasReadyAttachments: boolean;
  freeSlots: number;
  hasContent: boolean;
  isReadyToSend: boolean;
  /** Why the prompt can't be sent; undefined if it can. */
  sendRefusal: string | undefined;
  canSteer: boolean;
  steerAttachmentHint: string | undefined;
}

const ATTACHMENTS_WAIT =
  'Attachments cannot be steered yet. Press Enter to keep this message queued.';

/** Whether an annotation's screenshot is still being uploaded. */
const isScreenshotUploading = (pill: ContextPill) =>
  pill.kind === 'browser_annotation' &&
  Boolean(pill.attachmentLocalId) &&
  !pill.screenshotAttachmentId &&
  !pill.warning;

/** Returns which actions of the composer are available, and the reasons why others are disabled. */
export function getComposerStatus(conditions: ComposerConditions): ComposerStatus {
  const { attachments, contextPills, chat, isSubmitting, isTurnRunning } = conditions;
  const areAllReady = attachments.every(({ status }) => status === 'ready');
  const areAttachmentsBusy = !areAllReady || contextPills.some(isScreenshotUploading);
  const hasReadyAttachments = attachments.length > 0 && areAllReady;
  const hasContent =
    conditions.hasText || hasReadyAttachments || hasSubstantiveContextPill(contextPills);
  const lockedReason = getTypingBlockReason(chat);
  // Whether the prompt can be sent as soon as it has content.
  const canSend = getSendBlockReason({ ...chat, areAttachmentsBusy }) === undefined;

  const acceptsSteering = isTurnRunning && conditions.takesSteers && conditions.isSteerReady;
  const hasPageAnnotation = contextPills.some(({ kind }) => kind === 'browser_annotation');
  return {
    ...conditions,
    lockedReason,
    isTextDisabled: lockedReason !== undefined,
    isSendBlocked: getSendBlockReason(chat) !== undefined,
    areAttachmentsBusy,
    hasReadyAttachments,
    freeSlots: Math.max(0, MAX_ATTACHMENTS - attachments.length),
    hasContent,
    isReadyToSend: hasContent && canSend,
    sendRefusal: getSendBlockReason({
      ...chat,
      isSubmitting,
      areAttachmentsBusy,
      isEmpty: !hasContent,
    }),
    canSteer: acceptsSteering && canSend && !hasReadyAttachments && !hasPageAnnotation,
    steerAttachmentHint: isTurnRunning && hasReadyAttachments ? ATTACHMENTS_WAIT : undefined,
  };
}
