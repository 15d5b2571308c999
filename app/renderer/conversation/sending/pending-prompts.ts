import { SharedFlights } from '../../../../base/common/single-flight';
import type { ActorCommand, CommandReceipt } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { isRuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import { PERMANENT_REFUSAL_CODES } from '../../services/cloud/errors/submission-failure';
import type { SubmissionProbeOutcome } from '../actor/probe-submission-outcome';
import type { ConversationBootstrapCache, ConversationThreadStore } from '../thread/chat-thread';
import type { SubmissionOutcome } from '../thread/pending-submissions';
import {
  assistantErrorText,
  createSubmissionFailure,
  SubmissionError,
  TurnPreparationCancelledError,
} from './submission-error';

/** Whether the prompt's chat is still open, another chat is open, or the user has signed out. */
export type Presence = 'here' | 'elsewhere' | 'signed-out';

/** The current state of the chat page that a prompt was sent from. */
export interface PromptOrigin {
  /**
   * Returns whether the user still has this chat open. The result may be outdated after an `await`, so call this again.
   */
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
  /** Sends the command to the conversation's actor. Can safely be called again for the same command. */
  send(command: ActorCommand): Promise<AcceptedCommand>;
  /** Whether the prompt may be sent again automatically. False if this attempt is a retry by the user. */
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
  probe(conversationId: string, commandId: string): Promise<SubmissionProbeOutcome>;
  /**
   * Tells the agent runtime that it can delete its copy of the prompt, because the prompt doesn't have to be sent
   * again.
   */
  settlePromptSubmission(conversationId: string, commandId: string): Promise<unknown>;
}

/** A prompt that is being sent. */
interface PromptInFlight {
  /** Stops sending the prompt, so that it returns to the composer. */
  giveBack(): void;
  /** Set when the user stops the prompt. Resolves once it is known whether the prompt's turn had already started. */
  stopping?: Promise<void>;
}

interface Arrival {
  answer: AcceptedCommand;
  receipt: CommandReceipt | null;
}

const OUTCOME_UNKNOWN = { code: 'prompt_submission_ambiguous' };

const isOutcomeUnknown = (error: unknown) =>
  createSubmissionFailure(error, true).classification === 'submission_ambiguous';

const STOPPED_BEFORE_ARRIVAL = 'runtime_admission_cancelled';

const willNeverRun = (outcome: SubmissionProbeOutcome) =>
  outcome.outcome === 'absent' ||
  (outcome.outcome === 'present' &&
    outcome.acceptance.stored.state === 'canceled' &&
    outcome.acceptance.stored.execution_sequence === null);

const getKey = ({
  conversation_id,
  command_id,
}: Pick<ActorCommand, 'conversation_id' | 'command_id'>) => `${conversation_id}\0${command_id}`;

/** Creates the receipt of a prompt that the service has just accepted. Returns null if the response lacks an ID. */
function createReceipt(command: ActorCommand, response: AcceptedCommand): CommandReceipt | null {
  const { actor_sequence, message_id, assistant_message_id } = response;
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

const createAnswer = ({ stored }: CommandReceipt): AcceptedCommand => ({
  status: 'accepted',
  command_id: stored.command.command_id,
  actor_sequence: stored.actor_sequence,
  message_id: stored.user_message_id,
  assistant_message_id: stored.assistant_message_id,
});

/**
 * Sends an account's prompts, and tracks each of them until its result is known. If the result is unclear, asks the
 * cloud service, and sends the prompt once more if it has not arrived. After that, only the user can retry it.
 */
export class PendingPrompts {
  private readonly settlements = new SharedFlights<Arrival>();
  private readonly retries = new SharedFlights<void>();
  private readonly promptsInFlight = new Map<string, PromptInFlight>();

  constructor(private readonly services: PromptServices) {}

  /**
   * Returns true while the delivery of an earlier prompt is still being checked. No other prompt may be sent during
   * this time.
   */
  isRecovering(conversationId: string, commandId?: string): boolean {
    return this.services.cache.hasRecoveryPending(conversationId, commandId);
  }

  /** Returns the command with which a prompt was sent, or undefined if the prompt hasn't been sent yet. */
  findSentCommand(conversationId: string, commandId: string): ActorCommand | undefined {
    const { cache } = this.services;
    const landed = cache.get(conversationId)?.projection.commands ?? [];
    return [...cache.listPending(conversationId), ...landed].find(
      ({ command }) => command.command_id === commandId,
    )?.command;
  }

  /** Sends a prompt. Rejects with a `TurnPreparationCancelledError` if the user has stopped it in time. */
  async send(command: ActorCommand, delivery: Delivery): Promise<AcceptedCommand> {
    const { origin } = delivery;
    this.begin(command, origin);
    const key = getKey(command);
    const returnedToSender = new Promise<never>((_, reject) => {
      const giveBack = () => reject(new TurnPreparationCancelledError());
      this.promptsInFlight.set(key, { giveBack });
    });
    const delivered = this.deliver(command, delivery).finally(
      () => this.promptsInFlight.get(key)?.stopping,
    );
    try {
      const arrival = await Promise.race([delivered, returnedToSender]);
      this.accept(command, arrival, origin);
      return arrival.answer;
    } catch (error) {
      if (error instanceof SubmissionError && error.resolutionInProgress) throw error;
      const isStopped =
        error instanceof TurnPreparationCancelledError ||
        (error as { code?: unknown }).code === STOPPED_BEFORE_ARRIVAL;
      if (!isStopped) throw this.fail(command, error, origin);
      this.dismiss(command, origin);
      throw new TurnPreparationCancelledError();
    } finally {
      this.promptsInFlight.delete(key);
    }
  }

  /**
   * Stops a prompt. `cancel` tells the actor to stop it. If the prompt's turn had not begun, the prompt returns to the
   * composer.
   */
  async stop(conversationId: string, commandId: string, cancel: () => Promise<void>) {
    const key = getKey({ conversation_id: conversationId, command_id: commandId });
    const inFlight = this.promptsInFlight.get(key);
    const canceling = cancel();
    if (!inFlight) return canceling;
    const returnIfNotBegun = async () => {
      await canceling;
      const status = await this.services.probe(conversationId, commandId);
      if (willNeverRun(status)) inFlight.giveBack();
    };
    inFlight.stopping = returnIfNotBegun().catch(() => {});
    await canceling;
  }

  /**
   * Sends a failed prompt again if it has not arrived. If this fails, the promise rejects and the prompt keeps its
   * previous error.
   */
  retry(
    command: ActorCommand,
    origin: PromptOrigin,
    sendAgain: () => Promise<unknown>,
  ): Promise<void> {
    return this.retries.run(getKey(command), async () => {
      const { conversation_id, command_id } = command;
      const before = origin.thread.readState().commandsById.get(command_id);
      if (!this.services.cache.claimUserRetry(conversation_id, command_id)) return;
      const restoreFailure = () =>
        this.reportOutcome(command, origin, {
          error: before?.submissionError ?? '',
          failure: before?.submissionFailure ?? undefined,
        });
      await this.findOrSendAgain(command, origin, sendAgain, restoreFailure);
    });
  }

  /**
   * Shows a prompt as failed in the chat. Used for prompts that can't return to the composer because they weren't
   * written there.
   */
  showAsFailed(command: ActorCommand, error: unknown, origin: PromptOrigin): void {
    this.begin(command, origin);
    this.fail(command, error, origin);
  }

  /** Removes a failed prompt from the chat. */
  dismiss(command: ActorCommand, origin: PromptOrigin): void {
    this.reportOutcome(command, origin, { dismissed: true });
  }

  private async findOrSendAgain(
    command: ActorCommand,
    origin: PromptOrigin,
    sendAgain: () => Promise<unknown>,
    restoreFailure: () => void,
  ): Promise<void> {
    const { conversation_id, command_id } = command;
    this.reconcile(command, origin);
    const arrival = await this.findArrival(command);
    if (arrival === 'unknown') {
      this.fail(command, OUTCOME_UNKNOWN, origin);
      return;
    }
    if (arrival !== 'absent') {
      this.accept(command, arrival, origin);
      return;
    }
    try {
      await this.services.settlePromptSubmission(conversation_id, command_id);
      await sendAgain();
    } catch (error) {
      const hasLeft = error instanceof SubmissionError && !error.composerShouldRestore;
      if (hasLeft) return;
      restoreFailure();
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
    const response = await send(command);
    return { answer: response, receipt: createReceipt(command, response) };
  }

  private settle(command: ActorCommand, delivery: Delivery, error: unknown): Promise<Arrival> {
    this.reconcile(command, delivery.origin);
    return this.settlements.run(getKey(command), () => this.findOrReplay(command, delivery, error));
  }

  private async findOrReplay(
    command: ActorCommand,
    delivery: Delivery,
    firstError: unknown,
  ): Promise<Arrival> {
    const { conversation_id, command_id } = command;
    const arrival = await this.findArrival(command);
    if (typeof arrival === 'object') return arrival;
    if (arrival === 'unknown' || !delivery.allowAutomaticReplay) throw firstError;
    if (!this.services.cache.claimReplay(conversation_id, command_id)) {
      if (!this.retries.isUnderWay(getKey(command))) throw firstError;
      const failure = createSubmissionFailure(firstError, true);
      throw new SubmissionError(failure, { resolutionInProgress: true });
    }
    try {
      return await this.attempt(command, delivery);
    } catch (error) {
      if (!isOutcomeUnknown(error)) throw error;
      const foundLater = await this.findArrival(command);
      if (typeof foundLater === 'object') return foundLater;
      throw error;
    }
  }

  private async findArrival(command: ActorCommand): Promise<Arrival | 'absent' | 'unknown'> {
    const { conversation_id, command_id } = command;
    const outcome = await this.services.probe(conversation_id, command_id);
    if (outcome.outcome === 'inconclusive') return 'unknown';
    if (outcome.outcome === 'absent') return 'absent';
    this.services.settlePromptSubmission(conversation_id, command_id).catch(() => {});
    return { answer: createAnswer(outcome.acceptance), receipt: outcome.acceptance };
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
    this.reportOutcome(command, origin, { reconciling: true });
  }

  private accept(command: ActorCommand, { receipt }: Arrival, origin: PromptOrigin): void {
    if (receipt) this.reportOutcome(command, origin, { acceptance: receipt });
  }

  private fail(command: ActorCommand, error: unknown, origin: PromptOrigin): SubmissionError {
    const failure = createSubmissionFailure(error, true);
    const isUnknown = failure.classification === 'submission_ambiguous';
    // Whether the user can retry the same prompt, because the refusal may be temporary. For example, the prompt may be
    // accepted after signing in again.
    const retryable = isRuntimeAdmissionError(error)
      ? failure.retryable
      : !PERMANENT_REFUSAL_CODES.has(failure.code);
    this.reportOutcome(command, origin, {
      error: assistantErrorText(failure),
      failure: { ...failure, retryable, ...(isUnknown && OUTCOME_UNKNOWN) },
    });
    return new SubmissionError(failure, { cause: error });
  }

  private reportOutcome(
    command: ActorCommand,
    origin: PromptOrigin,
    outcome: SubmissionOutcome,
  ): void {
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
