import type { ConversationRuntimeAccess } from '../runtime/chat-runtime-access';
import type { LocalRuntimeReadiness } from '../runtime/local-runtime-readiness';

/** What is known of a chat and its next prompt. Whatever is absent is as it should be. */
export interface SendFacts {
  /** Where the chat works. */
  place?: Partial<ConversationRuntimeAccess>;
  /** The running answer has lost its connection. */
  isTurnInterrupted?: boolean;
  isLoadingChat?: boolean;
  /** A new chat would work on the computer of the project's owner, which is not there. */
  isNewChatHostAway?: boolean;
  isQuestionOpen?: boolean;
  areSettingsLoading?: boolean;
  /** Nobody pays for the chosen model. */
  isModelUnavailable?: boolean;
  /** Why the models that the plan includes can't be used now. */
  usageNotice?: string;
  isWalletOn?: boolean;
  canEnableCredits?: boolean;
  isBalanceUnknown?: boolean;
  isBalanceLoading?: boolean;
  /** The project's work is on its way to GitHub. */
  isGitHubSyncing?: boolean;
  isSubmitting?: boolean;
  areAttachmentsBusy?: boolean;
  /** The picture of a mark on a page is being made. */
  isMarkBusy?: boolean;
  isEmpty?: boolean;
}

/** What the user can do about an obstacle. */
export type WayOn =
  | 'wake'
  | 'retry_workspace'
  | 'refresh_host'
  | 'retry_runtime'
  | 'refresh_usage'
  | 'refresh_balance';

export interface Obstacle {
  /**
   * Where one can't type, one can't send either. What stops only "leaving" goes away by itself: a prompt
   * is taken, and waits for that. "nothing" is only told.
   */
  stops: 'typing' | 'sending' | 'leaving' | 'nothing';
  says: string;
  /** With a tone it is said above the composer, too. */
  tone?: LocalRuntimeReadiness['tone'];
  /** It goes away by itself. */
  isPassing?: boolean;
  wayOn?: WayOn;
}

type Facts = SendFacts & Required<Pick<SendFacts, 'place'>>;
type Row = { when(facts: Facts): unknown } & {
  [Field in keyof Obstacle]: Obstacle[Field] | ((facts: Facts) => Obstacle[Field]);
};

const isWaking = ({ place }: Facts) =>
  place.runtimeHandoff?.isWaking || place.cloudLifecycleTransitioning;

const isHostAway = ({ place }: Facts) =>
  place.collaboratorHostSubmissionBlocked && !place.usesCloudRuntime && !place.workspacePending;
const LOCKING_REASONS: readonly unknown[] = ['runtime_offline', 'runtime_reconnecting'];
const AWAY_HOST = {
  stops: ({ place }: Facts) =>
    LOCKING_REASONS.includes(place.runtimeBlockReason) ? 'typing' : 'sending',
  tone: 'warning',
  wayOn: 'refresh_host',
} as const;

const worksHere = ({ place }: Facts) => !place.usesCloudRuntime && !place.usesRemoteExecution;
const isRuntimeAway = (facts: Facts) =>
  worksHere(facts) && facts.place.runtimeAvailability?.isAvailable === false;
const hasRuntimeNews = (facts: Facts) => {
  const { composerMessage = null, status, canRetry } = facts.place.runtimeAvailability ?? {};
  // The transcript tells of a connection that comes back by itself.
  const isToldElsewhere = facts.isTurnInterrupted && status === 'reconnecting' && !canRetry;
  return worksHere(facts) && composerMessage !== null && !isToldElsewhere;
};
const untilRuntimeComes = ({ place }: Facts) => {
  const { status } = place.runtimeAvailability ?? {};
  return status === 'starting' || status === 'reconnecting' ? 'leaving' : 'sending';
};
/** It comes by itself, however long that takes. */
export const waitsForRuntime = (facts: SendFacts): boolean => {
  const known = { place: {}, ...facts };
  return isRuntimeAway(known) && untilRuntimeComes(known) === 'leaving';
};
const RUNTIME_NEWS = {
  says: ({ place }: Facts) => place.runtimeAvailability?.composerMessage ?? '',
  tone: ({ place }: Facts) => place.runtimeAvailability?.tone,
  isPassing: ({ place }: Facts) => {
    const { status, canRetry } = place.runtimeAvailability ?? {};
    return !canRetry && ['starting', 'reconnecting', 'offline'].includes(status ?? '');
  },
  wayOn: 'retry_runtime',
} as const;

/** All that can keep a prompt back, in the order in which it is told. */
const OBSTACLES: readonly Row[] = [
  {
    when: ({ isSubmitting }) => isSubmitting,
    stops: 'sending',
    says: 'Your message is being submitted.',
  },
  {
    when: ({ place }) => place.runtimeAvailability?.status === 'offline',
    stops: 'sending',
    ...RUNTIME_NEWS,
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

  // Chats in the cloud.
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

  // Chats on another computer.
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
      isHostAway(facts) &&
      facts.place.collaboratorHostStatus === 'reconnecting',
    says: 'The host running this response lost its connection. Check again to see whether it finished.',
    ...AWAY_HOST,
  },
  {
    when: (facts) => isHostAway(facts) && facts.place.collaboratorHostStatus === 'reconnecting',
    says: 'The host running this chat is reconnecting. Sending is paused until it comes back online.',
    isPassing: true,
    ...AWAY_HOST,
  },
  {
    when: (facts) => isHostAway(facts) && facts.place.collaboratorHostStatus === 'unknown',
    says: 'Vostrel can’t confirm whether the host is online. Check again in a moment.',
    ...AWAY_HOST,
  },
  {
    when: isHostAway,
    says: ({ place }) =>
      place.isCollaboratorConversation
        ? 'The host running this chat is offline. Ask its owner to open Vostrel.'
        : 'This chat works on another computer of yours, which is offline. Open Vostrel there.',
    ...AWAY_HOST,
  },

  {
    when: ({ isNewChatHostAway }) => isNewChatHostAway,
    stops: 'sending',
    says: 'The host of this project is offline. Ask its owner to open Vostrel.',
    tone: 'warning',
  },

  // The model, and who pays for it.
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

  // The agent runtime of this computer.
  {
    when: (facts) => isRuntimeAway(facts) && hasRuntimeNews(facts),
    stops: untilRuntimeComes,
    ...RUNTIME_NEWS,
  },
  {
    when: isRuntimeAway,
    stops: untilRuntimeComes,
    says: ({ place }) =>
      place.runtimeAvailability?.composerMessage ??
      'Sending is unavailable while the chat or runtime is not ready.',
  },
  {
    when: hasRuntimeNews,
    stops: 'nothing',
    ...RUNTIME_NEWS,
  },

  // The chat and the prompt themselves.
  {
    when: ({ isGitHubSyncing }) => isGitHubSyncing,
    stops: 'leaving',
    says: 'Wait for the GitHub backup to finish before starting another turn.',
  },
  {
    when: (facts) => facts.isLoadingChat && (worksHere(facts) || facts.place.usesCloudRuntime),
    stops: 'leaving',
    says: 'Loading this conversation. Please wait.',
  },
  {
    when: ({ isQuestionOpen }) => isQuestionOpen,
    stops: 'typing',
    says: 'Answer the question of the agent first.',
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

/** What keeps the next prompt back, the most telling first. */
export function obstaclesTo(given: SendFacts): Obstacle[] {
  const facts = { place: {}, ...given };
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

/** Why nothing can be written now; absent while one can write. */
export const lockOf = (facts: SendFacts): string | undefined =>
  obstaclesTo(facts).find(({ stops }) => stops === 'typing')?.says;

/** Why nothing can be sent now; absent while something can. */
export const sendRefusal = (facts: SendFacts): string | undefined =>
  obstaclesTo(facts).find(({ stops }) => stops === 'typing' || stops === 'sending')?.says;

/** What a prompt that was taken has to wait for. */
export const leavingDelay = (facts: SendFacts): string | undefined =>
  obstaclesTo(facts).find(({ stops }) => stops === 'leaving')?.says;
