import { createServiceStoppingError } from '../running-requests';
import type { ActorEvent } from './actor';
import type { ConnectedRuntime } from './runtime-sessions';
import type { BatchOutcome, JobResult, QueuedStep, StoredSteps } from './step-batch';

/** How long to wait for further commands, so that they can be stored together. */
const GATHER_MS = 2;

function logFailure(error: unknown): void {
  console.error('[cloud] A conversation could not be stored:', error);
}

/**
 * Collects steps of conversation actors, and stores them in batches. The promise of each step is resolved after the
 * step was stored.
 */
export function createStepQueue(
  storeBatch: (batch: QueuedStep[]) => StoredSteps,
  onStored: (outcomes: BatchOutcome[]) => void,
) {
  let jobs: QueuedStep[] = [];
  let closed = false;
  let lastStored = 0;

  /** Stores all pending steps immediately. */
  function flush(): void {
    const batch = jobs;
    jobs = [];
    if (batch.length === 0) return;
    let stored: StoredSteps;
    try {
      stored = storeBatch(batch);
    } catch (error) {
      for (const job of batch) job.reject(error);
      return;
    } finally {
      lastStored = performance.now();
    }
    onStored(stored.outcomes);
    for (const answer of stored.answers) answer();
  }

  function submit(conversationId: string, decide: QueuedStep['decide']): Promise<JobResult> {
    return new Promise((resolve, reject) => {
      if (closed) {
        reject(createServiceStoppingError());
        return;
      }
      if (jobs.length === 0) {
        const busy = performance.now() - lastStored < GATHER_MS;
        if (busy) setTimeout(flush, GATHER_MS);
        else setImmediate(flush);
      }
      jobs.push({ conversationId, decide, resolve, reject });
    });
  }

  return {
    flush,
    submit,

    async submitFor(
      runtime: ConnectedRuntime,
      conversationId: string,
      decide: QueuedStep['decide'],
    ): Promise<boolean> {
      try {
        await submit(conversationId, decide);
        return true;
      } catch (error) {
        logFailure(error);
        runtime.reconnect();
        return false;
      }
    },

    /** Makes the conversation's actor process an event, without waiting for the result. */
    perform(conversationId: string, event: ActorEvent): void {
      submit(conversationId, () => ({ event })).catch(logFailure);
    },

    /**
     * Processes the event in each of the conversations, and stores the results immediately. Throws an error if this
     * fails in one of the conversations.
     */
    performNow(conversationIds: string[], event: ActorEvent): void {
      const failures: unknown[] = [];
      for (const conversationId of conversationIds) {
        jobs.push({
          conversationId,
          decide: () => ({ event }),
          resolve() {},
          reject: (error) => failures.push(error),
        });
      }
      flush();
      if (failures.length > 0) throw failures[0];
    },

    close(): void {
      flush();
      closed = true;
    },
  };
}

export type StepQueue = ReturnType<typeof createStepQueue>;
