import type { ComposerAttachment } from '../attachments/composer-attachment';
import { type ContextPill, hasSubstantiveContextPill } from '../conversation/pills/context-pill';

export const MAX_ATTACHMENTS = 20;

/** All that decides what can be done in the composer. */
export interface ComposerSituation {
  hasText: boolean;
  attachments: readonly ComposerAttachment[];
  contextPills: readonly ContextPill[];
  /** The chat is not usable yet. */
  isTextDisabled: boolean;
  /** Files need the agent runtime. */
  takesFiles: boolean;
  isSendBlocked: boolean;
  disabledReason?: string;
  /** The last prompt has not been taken yet. */
  isSubmitting: boolean;
  isTurnRunning: boolean;
  takesSteers: boolean;
  isSteerReady: boolean;
}

/** What follows from it. */
export interface ComposerFacts extends ComposerSituation {
  lockedReason: string | undefined;
  areAttachmentsBusy: boolean;
  hasReadyAttachments: boolean;
  freeSlots: number;
  hasContent: boolean;
  /** Nothing but a submission under way speaks against sending. */
  isReadyToSend: boolean;
  canSend: boolean;
  canSteer: boolean;
  steerAttachmentHint: string | undefined;
}

const NOT_READY = 'The chat is not ready yet. Wait for it to finish loading.';
const ATTACHMENTS_WAIT =
  'Attachments cannot be steered yet. Press Enter to keep this message queued.';

/** A mark's screenshot is still on its way. */
const isPictureMissing = (pill: ContextPill) =>
  pill.kind === 'browser_annotation' &&
  Boolean(pill.attachmentLocalId) &&
  !pill.screenshotAttachmentId &&
  !pill.warning;

export function composerFacts(situation: ComposerSituation): ComposerFacts {
  const { attachments, contextPills, isTextDisabled, isSendBlocked, isTurnRunning } = situation;
  const areAttachmentsBusy =
    attachments.some(({ status }) => status !== 'ready') || contextPills.some(isPictureMissing);
  const hasReadyAttachments =
    attachments.length > 0 && attachments.every(({ status }) => status === 'ready');
  const hasContent =
    situation.hasText || hasReadyAttachments || hasSubstantiveContextPill(contextPills);
  const isOpen = !isTextDisabled && !isSendBlocked && !areAttachmentsBusy;
  return {
    ...situation,
    lockedReason: isTextDisabled ? situation.disabledReason || NOT_READY : undefined,
    areAttachmentsBusy,
    hasReadyAttachments,
    freeSlots: Math.max(0, MAX_ATTACHMENTS - attachments.length),
    hasContent,
    isReadyToSend: hasContent && isOpen,
    canSend: hasContent && isOpen && !situation.isSubmitting,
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
