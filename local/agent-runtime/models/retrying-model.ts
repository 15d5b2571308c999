import type { AgentModel, ModelOutput, ModelRequest } from './model';
import { type FailureKind, type ProviderFailure, toProviderFailure } from './provider-failure';

/**
 * The maximum number of retries for each kind of temporary failure. After some failures, such as an empty answer or a
 * long silence, the model may already have worked. These are retried only once, because the user pays for each attempt.
 */
const MAX_RETRIES: Partial<Record<FailureKind, number>> = {
  unreachable: 30,
  'broken-off': 10,
  silent: 1,
  unreadable: 1,
  overloaded: 30,
  'rate-limited': 30,
  empty: 1,
};
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;
/** The maximum total pause in a step. If a provider asks for a longer pause, the step fails. */
const PATIENCE_MS = 15 * 60_000;

/** Returns how long to wait before the next attempt, or null if another attempt wouldn't help. */
export function getRetryDelay(
  { kind, details }: ProviderFailure,
  retryCount: number,
  totalWaitMs: number,
): number | null {
  if (retryCount >= (MAX_RETRIES[kind] ?? 0)) return null;
  const growing = Math.min(FIRST_PAUSE_MS * 2 ** retryCount, LONGEST_PAUSE_MS);
  const pause = Math.max(details.retryAfterMs ?? 0, growing);
  return totalWaitMs + pause > PATIENCE_MS ? null : pause;
}

/** Wraps a model, so that it repeats requests after temporary failures. Other failures end the step at once. */
export function createRetryingModel(
  model: AgentModel,
  wait: (milliseconds: number, signal: AbortSignal) => Promise<unknown>,
): AgentModel {
  return {
    get window() {
      return model.window;
    },
    seesFiles: model.seesFiles,
    async *step(request: ModelRequest): AsyncGenerator<ModelOutput> {
      let waitedMs = 0;
      for (let retries = 0; ; retries++) {
        try {
          yield* model.step(request);
          return;
        } catch (error) {
          request.signal.throwIfAborted();
          const failure = toProviderFailure(error);
          const milliseconds = getRetryDelay(failure, retries, waitedMs);
          if (milliseconds === null) throw failure;
          waitedMs += milliseconds;
          yield { type: 'pause', failure, milliseconds };
          await wait(milliseconds, request.signal);
          yield { type: 'again' };
        }
      }
    },
  };
}
