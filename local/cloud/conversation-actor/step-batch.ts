/*
 * Computes queued steps against the stored state of their conversations and saves them within one
 * write transaction. Steps of the same conversation build on each other through a shared outcome,
 * which also gathers changed records and orders for the caller. Promises aren't settled here: the
 * answers are returned as functions, to be called after the commit, so nobody hears of a step that
 * could still be rolled back.
 */
import type { CloudContext } from '../service-module';
import {
  type ActorEvent,
  type ActorState,
  type ActorStep,
  computeNextConversationStep,
  type RuntimeInstruction,
} from './actor';
import type { ActorStore } from './actor-store';
import type { ConversationChange } from './conversation-notifier';
import type { CommandRecord } from './records';
import type { HostConnection } from './runtime-assignments';

export type JobDecision =
  { event: ActorEvent; alongside?: (() => void) | undefined } | { known: CommandRecord };

/** The result of a job. */
export type JobResult = { step: ActorStep } | { known: CommandRecord };

export interface BatchOutcome extends ConversationChange, HostConnection {
  changed: Map<string, CommandRecord>;
  orders: RuntimeInstruction[];
}

export interface QueuedStep {
  conversationId: string;
  /**
   * Runs inside the transaction and sees the state that earlier steps of the same batch have left.
   */
  decide(conversation: BatchOutcome): JobDecision;
  resolve(result: JobResult): void;
  reject(error: unknown): void;
}

/** The state of a conversation before a batch of queued steps runs. */
export interface StateBeforeBatch {
  state: ActorState;
  place: HostConnection;
}

export interface StoredSteps {
  outcomes: BatchOutcome[];
  answers: (() => void)[];
}

type ComputedJob =
  { known: CommandRecord } | { step: ActorStep; alongside?: (() => void) | undefined };

function computeJob(job: QueuedStep, outcome: BatchOutcome, time: number): ComputedJob {
  const decision = job.decide(outcome);
  if ('known' in decision) return decision;
  const step = computeNextConversationStep(outcome.state, decision.event, {
    now: time,
    hostReachable: outcome.hostReachable,
    isArchived: outcome.host?.isArchived ?? false,
  });
  return { step, alongside: decision.alongside };
}

/**
 * Runs the steps of a batch one after the other, and stores all of them in one transaction. If that fails, throws an
 * error and stores nothing.
 */
export function runQueuedStepsInOneTransaction(
  { database, now }: Pick<CloudContext, 'database' | 'now'>,
  store: Pick<ActorStore, 'save'>,
  readConversationState: (conversationId: string) => StateBeforeBatch,
  queuedSteps: QueuedStep[],
): StoredSteps {
  const outcomes = new Map<string, BatchOutcome>();
  const answers: StoredSteps['answers'] = [];

  function createOutcome(conversationId: string): BatchOutcome {
    const { state, place } = readConversationState(conversationId);
    return { ...place, before: state, state, changed: new Map(), orders: [] };
  }

  function runJob(job: QueuedStep): void {
    // A new outcome enters the map only after a step has succeeded. A conversation with only
    // failed or known jobs therefore doesn't appear in the result.
    const outcome = outcomes.get(job.conversationId) ?? createOutcome(job.conversationId);
    const time = now();
    let computed: ComputedJob;
    try {
      computed = computeJob(job, outcome, time);
    } catch (error) {
      // An error while deciding or computing rejects just this job, and the batch goes on. Errors
      // from `alongside` or `save` aren't caught here, so they undo the whole batch.
      answers.push(() => job.reject(error));
      return;
    }
    if ('known' in computed) {
      const { known } = computed;
      answers.push(() => job.resolve({ known }));
      return;
    }
    const { step, alongside } = computed;
    alongside?.();
    // If the revision stays at 7, for example, and no record has changed, nothing is saved. The
    // orders are still collected and the job is still answered.
    const hasChanged = step.changed.length > 0 || step.state.revision !== outcome.state.revision;
    if (hasChanged) {
      store.save(step, new Date(time).toISOString());
    }
    // The next job of this conversation starts from here, while `before` keeps the state from the
    // start of the batch.
    outcome.state = step.state;
    // If several steps change the same command, only its latest record remains.
    for (const record of step.changed) outcome.changed.set(record.command.command_id, record);
    outcome.orders.push(...step.orders);
    outcomes.set(job.conversationId, outcome);
    answers.push(() => job.resolve({ step }));
  }

  try {
    // Takes the write lock before the first read, so no other connection can change a conversation
    // between reading and saving it.
    database.exec('BEGIN IMMEDIATE');
    for (const job of queuedSteps) runJob(job);
    database.exec('COMMIT');
  } catch (error) {
    database.exec('ROLLBACK');
    // The collected answers are dropped. The caller has to reject every job of the batch,
    // including those whose steps had succeeded.
    throw error;
  }
  return { outcomes: [...outcomes.values()], answers };
}
