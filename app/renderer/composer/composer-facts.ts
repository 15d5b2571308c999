import type { ComposerAttachment } from '../attachments/composer-attachment';
import { type ContextPill, hasSubstantiveContextPill } from '../conversation/pills/context-pill';
import { lockOf, type SendFacts, sendRefusal } from '../conversation/sending/send-obstacles';

export const MAX_ATTACHMENTS = 20;

/** All that decides what can be done in the composer. */
export interface ComposerSituation {
  hasText: boolean;
  attachments: readonly ComposerAttachment[];
  contextPills: readonly ContextPill[];
  /** What speaks against a prompt in this chat. */
  chat: SendFacts;
  /** Files need the agent runtime. */
  takesFiles: boolean;
  /** The last prompt has not been taken yet. */
  isSubmitting: boolean;
  isTurnRunning: boolean;
  takesSteers: boolean;
  isSteerReady: boolean;
}

/** What follows from it. */
export interface ComposerFacts extends ComposerSituation {
  /** Why nothing can be written. */
  lockedReason: string | undefined;
  isTextDisabled: boolean;
  /** The chat takes no prompt now, whatever is written. */
  isSendBlocked: boolean;
  areAttachmentsBusy: boolean;
  hasReadyAttachments: boolean;
  freeSlots: number;
  hasContent: boolean;
  /** Nothing but a submission under way speaks against sending. */
  isReadyToSend: boolean;
  /** Why nothing can be sent; absent while something can. */
  sendRefusal: string | undefined;
  canSteer: boolean;
  steerAttachmentHint: string | undefined;
}

const ATTACHMENTS_WAIT =
  'Attachments cannot be steered yet. Press Enter to keep this message queued.';

/** A mark's screenshot is still on its way. */
const isPictureMissing = (pill: ContextPill) =>
  pill.kind === 'browser_annotation' &&
  Boolean(pill.attachmentLocalId) &&
  !pill.screenshotAttachmentId &&
  !pill.warning;

export function composerFacts(situation: ComposerSituation): ComposerFacts {
  const { attachments, contextPills, chat, isSubmitting, isTurnRunning } = situation;
  const areAttachmentsBusy =
    attachments.some(({ status }) => status !== 'ready') || contextPills.some(isPictureMissing);
  const hasReadyAttachments =
    attachments.length > 0 && attachments.every(({ status }) => status === 'ready');
  const hasContent =
    situation.hasText || hasReadyAttachments || hasSubstantiveContextPill(contextPills);
  const isOpen = sendRefusal({ ...chat, areAttachmentsBusy }) === undefined;
  const lockedReason = lockOf(chat);
  return {
    ...situation,
    lockedReason,
    isTextDisabled: lockedReason !== undefined,
    isSendBlocked: sendRefusal(chat) !== undefined,
    areAttachmentsBusy,
    hasReadyAttachments,
    freeSlots: Math.max(0, MAX_ATTACHMENTS - attachments.length),
    hasContent,
    isReadyToSend: hasContent && isOpen,
    sendRefusal: sendRefusal({ ...chat, isSubmitting, areAttachmentsBusy, isEmpty: !hasContent }),
    canSteer:
      isTurnRunning &&
      situation.takesSteers &&
      situation.isSteerReady &&
      isOpen &&
      !hasReadyAttachments &&
      contextPills.every(({ kind }) => kind !== 'browser_annotation'),
    steerAttachmentHint: isTurnRunning && hasReadyAttachments ? ATTACHMENTS_WAIT : undefined,
  };
}
