import type { CloudContext } from '../service-module';
import {
  type ActorEvent,
  type ActorState,
  type ActorStep,
  type RuntimeOrder,
  applyActorEvent,
} from './actor';
import type { ActorStore } from './actor-store';
import type { CommandRecord } from './records';
import type { HostConnection } from './runtime-assignments';
import type { ConversationChange } from './conversation-notifier';

/** What a job does with an actor: a step, or an answer that needs none. */
export type JobDecision =
  /** `alongside` is stored in the same transaction. */
  { event: ActorEvent; alongside?: (() => void) | undefined } | { known: CommandRecord };

/** What a job came to. */
export type JobResult = { step: ActorStep } | { known: CommandRecord };

/** What a batch of steps has made of one conversation. */
export interface BatchOutcome extends ConversationChange, HostConnection {
  changed: Map<string, CommandRecord>;
  orders: RuntimeOrder[];
}

export interface StepJob {
  conversationId: string;
  decide(conversation: BatchOutcome): JobDecision;
  resolve(result: JobResult): void;
  reject(error: unknown): void;
}

/** Where a conversation stands before the batch. */
export interface StateBeforeBatch {
  state: ActorState;
  place: HostConnection;
}

export interface StoredBatch {
  outcomes: BatchOutcome[];
  /** For those who asked, once everything else that follows from the steps is done. */
  answers: (() => void)[];
}

/** Takes the steps of a batch one after the other and stores all of them or, when it throws, none. */
export function runAndStoreBatch(
  { database, now }: Pick<CloudContext, 'database' | 'now'>,
  store: Pick<ActorStore, 'save'>,
  standing: (conversationId: string) => StateBeforeBatch,
  batch: StepJob[],
): StoredBatch {
  const outcomes = new Map<string, BatchOutcome>();
  const answers: StoredBatch['answers'] = [];

  function untouched(conversationId: string): BatchOutcome {
    const { state, place } = standing(conversationId);
    return { ...place, before: state, state, changed: new Map(), orders: [] };
  }

  function take(job: StepJob): void {
    const outcome = outcomes.get(job.conversationId) ?? untouched(job.conversationId);
    const time = now();
    let step: ActorStep;
    let alongside: (() => void) | undefined;
    try {
      const decision = job.decide(outcome);
      if ('known' in decision) {
        answers.push(() => job.resolve(decision));
        return;
      }
      ({ alongside } = decision);
      const { hostReachable, host } = outcome;
      const isArchived = host?.isArchived ?? false;
      step = applyActorEvent(outcome.state, decision.event, { now: time, hostReachable, isArchived });
    } catch (error) {
      answers.push(() => job.reject(error));
      return;
    }
    alongside?.();
    if (step.changed.length > 0 || step.state.revision !== outcome.state.revision) {
      store.save(step, new Date(time).toISOString());
    }
    outcome.state = step.state;
    for (const record of step.changed) outcome.changed.set(record.command.command_id, record);
    outcome.orders.push(...step.orders);
    outcomes.set(job.conversationId, outcome);
    answers.push(() => job.resolve({ step }));
  }

  try {
    database.exec('BEGIN IMMEDIATE');
    for (const job of batch) take(job);
    database.exec('COMMIT');
  } catch (error) {
    if (database.inTransaction) database.exec('ROLLBACK');
    throw error;
  }
  return { outcomes: [...outcomes.values()], answers };
}
