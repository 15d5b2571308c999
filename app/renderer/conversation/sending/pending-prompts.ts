import { SharedFlights } from '../../../../base/common/single-flight';
import type { ActorCommand, CommandReceipt } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { isRuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import { REFUSED_FOR_GOOD } from '../../services/cloud/errors/submission-failure';
import type { SubmissionProbeOutcome } from '../actor/probe-submission-outcome';
import type { ConversationBootstrapCache, ConversationThreadStore } from '../thread/chat-thread';
import type { SubmissionOutcome } from '../thread/pending-submissions';
import {
  assistantErrorText,
  readSubmissionFailure,
  SubmissionError,
  TurnPreparationCancelledError,
} from './submission-error';

/** What has become of the account and the chat that a prompt came from. */
export type Presence = 'here' | 'elsewhere' | 'signed-out';

/** The chat page that a prompt came from, as it is at the moment of asking. */
export interface PromptOrigin {
  /** Asked after each wait; without a chat it tells of the account. */
  presence(conversationId: string | null): Presence;
  thread: Pick<
    ConversationThreadStore,
    | 'readState'
    | 'localCommandSubmitted'
    | 'submissionFailed'
    | 'submissionRejected'
    | 'submissionReconciling'
    | 'applyReceipt'
  >;
}

interface Delivery {
  origin: PromptOrigin;
  /** The road to the conversation's actor; the same command may go it twice. */
  send(command: ActorCommand): Promise<AcceptedCommand>;
  /** False when the user has asked for this very attempt. */
  allowAutomaticReplay: boolean;
}

type PromptCache = Pick<
  ConversationBootstrapCache,
  | 'get'
  | 'listPending'
  | 'registerPending'
  | 'settlePending'
  | 'claimReplay'
  | 'claimUserRetry'
  | 'hasRecoveryPending'
  | 'invalidate'
>;

interface PromptServices {
  cache: PromptCache;
  /** Whether the actor holds the command. */
  probe(conversationId: string, commandId: string): Promise<SubmissionProbeOutcome>;
  /** Lets the agent runtime forget what it kept to send the command again. */
  settlePromptSubmission(conversationId: string, commandId: string): Promise<unknown>;
}

/** A prompt that has left, until its sender has heard what became of it. */
interface PromptOnItsWay {
  /** Gives it back to its sender. */
  giveBack(): void;
  /** The user's stop, until it is known whether it came in time. */
  stopping?: Promise<void>;
}

interface Arrival {
  answer: AcceptedCommand;
  receipt: CommandReceipt | null;
}

const OUTCOME_UNKNOWN = { code: 'prompt_submission_ambiguous' };

const isOutcomeUnknown = (error: unknown) =>
  readSubmissionFailure(error, true).classification === 'submission_ambiguous';

/** The actor has heard of the user's stop before it heard of the prompt, which it refuses from then on. */
const STOPPED_BEFORE = 'runtime_admission_cancelled';

const neverRuns = (found: SubmissionProbeOutcome) =>
  found.outcome === 'absent' ||
  (found.outcome === 'present' &&
    found.acceptance.stored.state === 'canceled' &&
    found.acceptance.stored.execution_sequence === null);

const keyOf = ({
  conversation_id,
  command_id,
}: Pick<ActorCommand, 'conversation_id' | 'command_id'>) => `${conversation_id}\0${command_id}`;

/** What an answer says of the command; the conversation's projection will bring the rest. */
function receiptOf(command: ActorCommand, answer: AcceptedCommand): CommandReceipt | null {
  const { actor_sequence, message_id, assistant_message_id } = answer;
  if (!actor_sequence || !message_id || !assistant_message_id) return null;
  return {
    duplicate: false,
    stored: {
      command,
      actor_sequence,
      execution_sequence: null,
      state: 'pending',
      user_message_id: message_id,
      assistant_message_id,
      interrupt_reserved: false,
      latest_snapshot: null,
    },
  };
}

const answerOf = ({ stored }: CommandReceipt): AcceptedCommand => ({
  status: 'accepted',
  command_id: stored.command.command_id,
  actor_sequence: stored.actor_sequence,
  message_id: stored.user_message_id,
  assistant_message_id: stored.assistant_message_id,
});

/**
 * Every prompt of an account from its sending until somebody knows what became of it. A prompt whose
 * fate is unknown is asked for, and sent once more when it certainly did not arrive; further attempts
 * are the user's. All that is told of it to the thread and to the cache is told here.
 */
export class PendingPrompts {
  private readonly settlements = new SharedFlights<Arrival>();
  private readonly retries = new SharedFlights<void>();
  private readonly onTheirWay = new Map<string, PromptOnItsWay>();

  constructor(private readonly services: PromptServices) {}

  /** No other prompt may overtake one whose fate is unknown. */
  isRecovering(conversationId: string, commandId?: string): boolean {
    return this.services.cache.hasRecoveryPending(conversationId, commandId);
  }

  /** The command as it was first sent. */
  sentCommand(conversationId: string, commandId: string): ActorCommand | undefined {
    const { cache } = this.services;
    const landed = cache.get(conversationId)?.projection.commands ?? [];
    return [...cache.listPending(conversationId), ...landed].find(
      ({ command }) => command.command_id === commandId,
    )?.command;
  }

  /** Rejects with a `TurnPreparationCancelledError` when the user has stopped the prompt in time. */
  async send(command: ActorCommand, delivery: Delivery): Promise<AcceptedCommand> {
    const { origin } = delivery;
    this.begin(command, origin);
    const key = keyOf(command);
    const givenBack = new Promise<never>((_, reject) => {
      const giveBack = () => reject(new TurnPreparationCancelledError());
      this.onTheirWay.set(key, { giveBack });
    });
    const delivered = this.deliver(command, delivery).finally(
      () => this.onTheirWay.get(key)?.stopping,
    );
    try {
      const arrival = await Promise.race([delivered, givenBack]);
      this.accept(command, arrival, origin);
      return arrival.answer;
    } catch (error) {
      if (error instanceof SubmissionError && error.resolutionInProgress) throw error;
      const isStopped =
        error instanceof TurnPreparationCancelledError ||
        (error as { code?: unknown }).code === STOPPED_BEFORE;
      if (!isStopped) throw this.fail(command, error, origin);
      this.dismiss(command, origin);
      throw new TurnPreparationCancelledError();
    } finally {
      this.onTheirWay.delete(key);
    }
  }

  /** `cancel` tells the actor. A prompt that it had not begun by then is its sender's again. */
  async stop(conversationId: string, commandId: string, cancel: () => Promise<void>) {
    const key = keyOf({ conversation_id: conversationId, command_id: commandId });
    const onItsWay = this.onTheirWay.get(key);
    const canceling = cancel();
    if (!onItsWay) return canceling;
    const judge = async () => {
      await canceling;
      if (neverRuns(await this.services.probe(conversationId, commandId))) onItsWay.giveBack();
    };
    onItsWay.stopping = judge().catch(() => {});
    await canceling;
  }

  /**
   * Finds a failed prompt, or sends it again. It rejects when the prompt could not leave, which then
   * is as failed as it was before.
   */
  retry(
    command: ActorCommand,
    origin: PromptOrigin,
    sendAgain: () => Promise<unknown>,
  ): Promise<void> {
    return this.retries.run(keyOf(command), async () => {
      const { conversation_id, command_id } = command;
      const before = origin.thread.readState().commandsById.get(command_id);
      if (!this.services.cache.claimUserRetry(conversation_id, command_id)) return;
      const stayFailed = () =>
        this.tell(command, origin, {
          error: before?.submissionError ?? '',
          failure: before?.submissionFailure ?? undefined,
        });
      await this.findOrSendAgain(command, origin, sendAgain, stayFailed);
    });
  }

  /** Shows a prompt as failed that could not even leave, where no field can take it back. */
  refuse(command: ActorCommand, error: unknown, origin: PromptOrigin): void {
    this.begin(command, origin);
    this.fail(command, error, origin);
  }

  /** The user is done with a prompt that did not arrive. */
  dismiss(command: ActorCommand, origin: PromptOrigin): void {
    this.tell(command, origin, { dismissed: true });
  }

  private async findOrSendAgain(
    command: ActorCommand,
    origin: PromptOrigin,
    sendAgain: () => Promise<unknown>,
    stayFailed: () => void,
  ): Promise<void> {
    const { conversation_id, command_id } = command;
    this.reconcile(command, origin);
    const found = await this.lookFor(command);
    if (found === 'unknown') {
      this.fail(command, OUTCOME_UNKNOWN, origin);
      return;
    }
    if (found !== 'absent') {
      this.accept(command, found, origin);
      return;
    }
    try {
      await this.services.settlePromptSubmission(conversation_id, command_id);
      await sendAgain();
    } catch (error) {
      const hasLeft = error instanceof SubmissionError && !error.composerShouldRestore;
      if (hasLeft) return;
      stayFailed();
      throw error;
    }
  }

  private async deliver(command: ActorCommand, delivery: Delivery): Promise<Arrival> {
    try {
      return await this.attempt(command, delivery);
    } catch (error) {
      if (!isOutcomeUnknown(error)) throw error;
      return this.settle(command, delivery, error);
    }
  }

  private async attempt(command: ActorCommand, { send }: Delivery): Promise<Arrival> {
    const answer = await send(command);
    return { answer, receipt: receiptOf(command, answer) };
  }

  private settle(command: ActorCommand, delivery: Delivery, error: unknown): Promise<Arrival> {
    this.reconcile(command, delivery.origin);
    return this.settlements.run(keyOf(command), () => this.findOrReplay(command, delivery, error));
  }

  private async findOrReplay(
    command: ActorCommand,
    delivery: Delivery,
    firstError: unknown,
  ): Promise<Arrival> {
    const { conversation_id, command_id } = command;
    const found = await this.lookFor(command);
    if (typeof found === 'object') return found;
    if (found === 'unknown' || !delivery.allowAutomaticReplay) throw firstError;
    if (!this.services.cache.claimReplay(conversation_id, command_id)) {
      // It was sent again before: unless the user's retry is at it, nobody will do more for it.
      if (!this.retries.isUnderWay(keyOf(command))) throw firstError;
      const failure = readSubmissionFailure(firstError, true);
      throw new SubmissionError(failure, { resolutionInProgress: true });
    }
    try {
      return await this.attempt(command, delivery);
    } catch (error) {
      if (!isOutcomeUnknown(error)) throw error;
      const foundLater = await this.lookFor(command);
      if (typeof foundLater === 'object') return foundLater;
      throw error;
    }
  }

  private async lookFor(command: ActorCommand): Promise<Arrival | 'absent' | 'unknown'> {
    const { conversation_id, command_id } = command;
    const found = await this.services.probe(conversation_id, command_id);
    if (found.outcome === 'inconclusive') return 'unknown';
    if (found.outcome === 'absent') return 'absent';
    this.services.settlePromptSubmission(conversation_id, command_id).catch(() => {});
    return { answer: answerOf(found.acceptance), receipt: found.acceptance };
  }

  private begin(command: ActorCommand, origin: PromptOrigin): void {
    const { conversation_id } = command;
    const { cache } = this.services;
    const turns = cache.get(conversation_id)?.projection.commands ?? [];
    const newest = Math.max(0, ...turns.map((turn) => turn.execution_sequence ?? 0));
    cache.registerPending(command, newest);
    cache.invalidate(conversation_id);
    if (origin.presence(conversation_id) === 'here') origin.thread.localCommandSubmitted(command);
  }

  private reconcile(command: ActorCommand, origin: PromptOrigin): void {
    this.tell(command, origin, { reconciling: true });
  }

  /** Without a receipt the projection brings the command. */
  private accept(command: ActorCommand, { receipt }: Arrival, origin: PromptOrigin): void {
    if (receipt) this.tell(command, origin, { acceptance: receipt });
  }

  private fail(command: ActorCommand, error: unknown, origin: PromptOrigin): SubmissionError {
    const failure = readSubmissionFailure(error, true);
    const isUnknown = failure.classification === 'submission_ambiguous';
    // Once the user has signed in again, say, the same command may be taken.
    const retryable = isRuntimeAdmissionError(error)
      ? failure.retryable
      : !REFUSED_FOR_GOOD.has(failure.code);
    this.tell(command, origin, {
      error: assistantErrorText(failure),
      failure: { ...failure, retryable, ...(isUnknown && OUTCOME_UNKNOWN) },
    });
    return new SubmissionError(failure, { cause: error });
  }

  private tell(command: ActorCommand, origin: PromptOrigin, outcome: SubmissionOutcome): void {
    const { conversation_id, command_id } = command;
    this.services.cache.settlePending(conversation_id, command_id, outcome);
    if (origin.presence(conversation_id) !== 'here') return;
    const { thread } = origin;
    if ('acceptance' in outcome) thread.applyReceipt(outcome.acceptance);
    else if ('dismissed' in outcome) thread.submissionRejected(command_id);
    else if ('reconciling' in outcome) thread.submissionReconciling(command_id);
    else thread.submissionFailed(command_id, outcome.error, outcome.failure);
  }
}
