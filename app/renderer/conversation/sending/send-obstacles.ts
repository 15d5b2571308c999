import type { ConversationRuntimeAccess } from '../runtime/chat-runtime-access';
import type { LocalRuntimeReadiness } from '../runtime/local-runtime-readiness';

/** Everything that can affect whether the next prompt can be sent. Missing values mean that there is no problem. */
export interface SendConditions {
  /** Where the chat runs. */
  place?: Partial<ConversationRuntimeAccess>;
  /** Whether the connection was lost while the agent was answering. */
  isTurnInterrupted?: boolean;
  isLoadingChat?: boolean;
  /** Whether the project owner's computer, on which a new chat would run, is unavailable. */
  isNewChatHostAway?: boolean;
  isQuestionOpen?: boolean;
  areSettingsLoading?: boolean;
  /** Whether there is no way to pay for the selected model. */
  isModelUnavailable?: boolean;
  /** Why the models that are included in the plan can't be used now. */
  usageNotice?: string;
  isWalletOn?: boolean;
  canEnableCredits?: boolean;
  isBalanceUnknown?: boolean;
  isBalanceLoading?: boolean;
  /** Whether the project is being backed up to GitHub. */
  isGitHubSyncing?: boolean;
  isSubmitting?: boolean;
  areAttachmentsBusy?: boolean;
  /** Whether the screenshot of an annotation is being created. */
  isMarkBusy?: boolean;
  isEmpty?: boolean;
}

export type ObstacleAction =
  | 'wake'
  | 'retry_workspace'
  | 'refresh_host'
  | 'retry_runtime'
  | 'refresh_usage'
  | 'refresh_balance';

export interface Obstacle {
  /**
   * The action that the problem prevents. "leaving" means that the user can submit prompts, but the application doesn't
   * send them until the problem is solved.
   */
  stops: 'typing' | 'sending' | 'leaving' | 'nothing';
  says: string;
  /** The tone of the message above the composer. Without it, no message is shown there. */
  tone?: LocalRuntimeReadiness['tone'];
  isPassing?: boolean;
  wayOn?: ObstacleAction;
}

type Facts = SendConditions & Required<Pick<SendConditions, 'place'>>;
type Row = { when(facts: Facts): unknown } & {
  [Field in keyof Obstacle]: Obstacle[Field] | ((facts: Facts) => Obstacle[Field]);
};

const isWaking = ({ place }: Facts) =>
  place.runtimeHandoff?.isWaking || place.cloudLifecycleTransitioning;

const isHostUnavailable = ({ place }: Facts) =>
  place.collaboratorHostSubmissionBlocked && !place.usesCloudRuntime && !place.workspacePending;
const LOCKING_REASONS: readonly unknown[] = ['runtime_offline', 'runtime_reconnecting'];
const HOST_UNAVAILABLE = {
  stops: ({ place }: Facts) =>
    LOCKING_REASONS.includes(place.runtimeBlockReason) ? 'typing' : 'sending',
  tone: 'warning',
  wayOn: 'refresh_host',
} as const;

const runsHere = ({ place }: Facts) => !place.usesCloudRuntime && !place.usesRemoteExecution;
const isRuntimeUnavailable = (facts: Facts) =>
  runsHere(facts) && facts.place.runtimeAvailability?.isAvailable === false;
const hasRuntimeMessage = (facts: Facts) => {
  const { composerMessage = null, status, canRetry } = facts.place.runtimeAvailability ?? {};
  // Whether the transcript already shows the problem, so that no message is needed here. This is the case while the
  // connection is being restored during a turn.
  const isMentionedElsewhere = facts.isTurnInterrupted && status === 'reconnecting' && !canRetry;
  return runsHere(facts) && composerMessage !== null && !isMentionedElsewhere;
};
const getRuntimeObstacle = ({ place }: Facts) => {
  const { status } = place.runtimeAvailability ?? {};
  return status === 'starting' || status === 'reconnecting' ? 'leaving' : 'sending';
};
/** Whether prompts have to wait until the agent runtime on this computer is ready. */
export const mustWaitForRuntime = (conditions: SendConditions): boolean => {
  const known = { place: {}, ...conditions };
  return isRuntimeUnavailable(known) && getRuntimeObstacle(known) === 'leaving';
};
const RUNTIME_MESSAGE = {
  says: ({ place }: Facts) => place.runtimeAvailability?.composerMessage ?? '',
  tone: ({ place }: Facts) => place.runtimeAvailability?.tone,
  isPassing: ({ place }: Facts) => {
    const { status, canRetry } = place.runtimeAvailability ?? {};
    return !canRetry && ['starting', 'reconnecting', 'offline'].includes(status ?? '');
  },
  wayOn: 'retry_runtime',
} as const;

/** Everything that can keep a prompt from being sent, with the most important obstacles first. */
const OBSTACLES: readonly Row[] = [
  {
    when: ({ isSubmitting }) => isSubmitting,
    stops: 'sending',
    says: 'Your message is being submitted.',
  },
  {
    when: ({ place }) => place.runtimeAvailability?.status === 'offline',
    stops: 'sending',
    ...RUNTIME_MESSAGE,
  },
  {
    when: ({ place }) => place.isRuntimeTransitioning,
    stops: 'typing',
    says: 'The runtime is switching. Wait for the switch to finish.',
  },
  {
    when: ({ areSettingsLoading }) => areSettingsLoading,
    stops: 'leaving',
    says: 'Loading your chat settings. Please wait.',
  },

  {
    when: (facts) => facts.place.cloudComposerBlocked && isWaking(facts),
    stops: 'typing',
    says: 'Getting this chat ready… This may take a moment.',
    tone: 'info',
    isPassing: true,
    wayOn: 'wake',
  },
  {
    when: ({ place }) => place.cloudComposerBlocked && place.cloudConnectionUnknown,
    stops: 'typing',
    says: 'Vostrel is checking whether this chat is ready. It will retry automatically.',
    tone: 'info',
    isPassing: true,
  },
  {
    when: ({ place }) =>
      place.cloudComposerBlocked && place.runtimeHandoff?.cloudRuntimeState === 'degraded',
    stops: 'typing',
    says: 'Vostrel couldn’t reconnect to this chat. Try again.',
    tone: 'warning',
    wayOn: 'wake',
  },
  {
    when: ({ place }) => place.cloudComposerBlocked && place.runtimeHandoff?.wakeError,
    stops: 'typing',
    says: ({ place }) => place.runtimeHandoff?.wakeError ?? '',
    tone: 'warning',
    wayOn: 'wake',
  },
  {
    when: ({ place }) => place.cloudComposerBlocked && !place.isRuntimeTransitioning,
    stops: 'typing',
    says: 'This chat is paused to save resources. Resume it to continue.',
    tone: 'info',
    wayOn: 'wake',
  },

  {
    when: ({ place }) => place.workspacePending,
    stops: 'leaving',
    says: 'Setting up this chat’s files… You can send a message when they’re ready.',
    tone: 'info',
  },
  {
    when: ({ place }) => place.workspaceFailed,
    stops: 'sending',
    says: 'Vostrel couldn’t prepare this chat’s files. Try again.',
    tone: 'warning',
    wayOn: 'retry_workspace',
  },
  {
    when: (facts) =>
      facts.isTurnInterrupted &&
      isHostUnavailable(facts) &&
      facts.place.collaboratorHostStatus === 'reconnecting',
    says: 'The host running this response lost its connection. Check again to see whether it finished.',
    ...HOST_UNAVAILABLE,
  },
  {
    when: (facts) =>
      isHostUnavailable(facts) && facts.place.collaboratorHostStatus === 'reconnecting',
    says: 'The host running this chat is reconnecting. Sending is paused until it comes back online.',
    isPassing: true,
    ...HOST_UNAVAILABLE,
  },
  {
    when: (facts) => isHostUnavailable(facts) && facts.place.collaboratorHostStatus === 'unknown',
    says: 'Vostrel can’t tell whether the computer that runs this chat is online. Check again in a moment.',
    ...HOST_UNAVAILABLE,
  },
  {
    when: isHostUnavailable,
    says: ({ place }) =>
      place.isCollaboratorConversation
        ? 'The host running this chat is offline. Ask its owner to open Vostrel.'
        : 'This chat runs on another of your computers, which is offline. Open Vostrel on that computer.',
    ...HOST_UNAVAILABLE,
  },

  {
    when: ({ isNewChatHostAway }) => isNewChatHostAway,
    stops: 'sending',
    says: 'The computer that runs this project’s chats is offline. Ask its owner to open Vostrel.',
    tone: 'warning',
  },

  {
    when: ({ isModelUnavailable, usageNotice }) => isModelUnavailable && usageNotice,
    stops: 'sending',
    says: ({ usageNotice = '' }) => usageNotice,
    tone: 'warning',
    wayOn: 'refresh_usage',
  },
  {
    when: ({ isBalanceUnknown, isBalanceLoading }) => isBalanceUnknown && isBalanceLoading,
    stops: 'leaving',
    says: 'Checking your credit balance. Please wait.',
  },
  {
    when: ({ isBalanceUnknown, isBalanceLoading }) => isBalanceUnknown && !isBalanceLoading,
    stops: 'sending',
    says: 'Your credit balance is temporarily unavailable. Refresh your balance or connect a personal provider.',
    tone: 'warning',
    wayOn: 'refresh_balance',
  },
  {
    when: ({ isModelUnavailable, isWalletOn }) => isModelUnavailable && isWalletOn,
    stops: 'sending',
    says: 'This model is unavailable. Choose a connected model or check Settings → Billing.',
    tone: 'warning',
  },
  {
    when: ({ isModelUnavailable, canEnableCredits }) => isModelUnavailable && canEnableCredits,
    stops: 'sending',
    says: 'Connect an API key or subscription for this model, or enable credits in Settings → Billing.',
    tone: 'warning',
  },
  {
    when: ({ isModelUnavailable }) => isModelUnavailable,
    stops: 'sending',
    says: 'Connect an API key or subscription for this model.',
    tone: 'warning',
  },

  {
    when: (facts) => isRuntimeUnavailable(facts) && hasRuntimeMessage(facts),
    stops: getRuntimeObstacle,
    ...RUNTIME_MESSAGE,
  },
  {
    when: isRuntimeUnavailable,
    stops: getRuntimeObstacle,
    says: ({ place }) =>
      place.runtimeAvailability?.composerMessage ??
      'Sending is unavailable while the chat or runtime is not ready.',
  },
  {
    when: hasRuntimeMessage,
    stops: 'nothing',
    ...RUNTIME_MESSAGE,
  },

  {
    when: ({ isGitHubSyncing }) => isGitHubSyncing,
    stops: 'leaving',
    says: 'Wait for the GitHub backup to finish before starting another turn.',
  },
  {
    when: (facts) => facts.isLoadingChat && (runsHere(facts) || facts.place.usesCloudRuntime),
    stops: 'leaving',
    says: 'Loading this conversation. Please wait.',
  },
  {
    when: ({ isQuestionOpen }) => isQuestionOpen,
    stops: 'typing',
    says: 'Answer the agent’s question before you send a message.',
  },
  {
    when: ({ isMarkBusy }) => isMarkBusy,
    stops: 'sending',
    says: 'Preparing your browser attachment. Please wait.',
  },
  {
    when: ({ areAttachmentsBusy }) => areAttachmentsBusy,
    stops: 'sending',
    says: 'Wait for attachments to finish processing, or remove the failed attachment.',
  },
  {
    when: ({ isEmpty }) => isEmpty,
    stops: 'sending',
    says: 'Enter a message or add an attachment first.',
  },
];

const FIELDS = ['stops', 'says', 'tone', 'isPassing', 'wayOn'] as const;

/** Returns everything that keeps the next prompt from being sent, with the most important obstacle first. */
export function listSendObstacles(knownConditions: SendConditions): Obstacle[] {
  const facts = { place: {}, ...knownConditions };
  return OBSTACLES.filter(({ when }) => when(facts)).map(
    (row) =>
      Object.fromEntries(
        FIELDS.map((field) => {
          const value = row[field];
          return [field, typeof value === 'function' ? value(facts) : value];
        }),
      ) as unknown as Obstacle,
  );
}

/** Returns why the user can't type now, or undefined if typing is possible. */
export const getTypingBlockReason = (conditions: SendConditions): string | undefined =>
  listSendObstacles(conditions).find(({ stops }) => stops === 'typing')?.says;

/** Returns why nothing can be sent now, or undefined if sending is possible. */
export const getSendBlockReason = (conditions: SendConditions): string | undefined =>
  listSendObstacles(conditions).find(({ stops }) => stops === 'typing' || stops === 'sending')
    ?.says;

/** Returns why a submitted prompt is held back, or undefined if it isn't. */
export const getSendDelayReason = (conditions: SendConditions): string | undefined =>
  listSendObstacles(conditions).find(({ stops }) => stops === 'leaving')?.says;
