import { CloudError } from '../service-module';
import type { ActorEvent } from './actor';
import type { ConnectedRuntime } from './runtime-sessions';
import type { StepJob, BatchOutcome, JobResult, StoredBatch } from './step-batch';

/** While commands come in quick succession, they are gathered for this long and stored together. */
const GATHER_MS = 2;

function logFailure(error: unknown): void {
  console.error('[cloud] A conversation could not be stored:', error);
}

/** Gathers the steps that conversations are to take, and answers who asked for them when they are stored. */
export function createStepQueue(
  storeBatch: (batch: StepJob[]) => StoredBatch,
  onStored: (outcomes: BatchOutcome[]) => void,
) {
  let jobs: StepJob[] = [];
  let closed = false;
  let lastStored = 0;

  /** Stores at once what was asked for until now. */
  function flush(): void {
    const batch = jobs;
    jobs = [];
    if (batch.length === 0) return;
    let stored: StoredBatch;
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

  function submit(conversationId: string, decide: StepJob['decide']): Promise<JobResult> {
    return new Promise((resolve, reject) => {
      if (closed) {
        reject(new CloudError(503, 'service_stopping', 'The service is shutting down.', true));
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

    /** A step that comes from a runtime, which must tell it again when it cannot be stored. */
    async submitFor(
      runtime: ConnectedRuntime,
      conversationId: string,
      decide: StepJob['decide'],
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

    /** A step that nobody waits for. */
    perform(conversationId: string, event: ActorEvent): void {
      submit(conversationId, () => ({ event })).catch(logFailure);
    },

    /** Steps that are stored when this returns; it throws when one of them cannot be. */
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
