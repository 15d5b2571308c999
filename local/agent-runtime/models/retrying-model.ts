import type { AgentModel, ModelOutput, ModelRequest } from './model';
import { type FailureKind, type ProviderFailure, toProviderFailure } from './provider-failure';

/**
 * What may be over soon. Each repetition of an answer that had begun is paid for, so an empty one, one that
 * cannot be read and a long silence, in which the model may have worked, get only one.
 */
const REPETITIONS: Partial<Record<FailureKind, number>> = {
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
/** Nobody waits longer than this for one step; a provider that asks for more is not asked again. */
const PATIENCE_MS = 15 * 60_000;

/** How long to wait before the next try; null when none would help. */
export function getRetryDelay(
  { kind, details }: ProviderFailure,
  repetitions: number,
  waitedMs: number,
): number | null {
  if (repetitions >= (REPETITIONS[kind] ?? 0)) return null;
  const growing = Math.min(FIRST_PAUSE_MS * 2 ** repetitions, LONGEST_PAUSE_MS);
  const pause = Math.max(details.retryAfterMs ?? 0, growing);
  return waitedMs + pause > PATIENCE_MS ? null : pause;
}

/** Asks a model again where that can heal what went wrong; other failures end the step at once. */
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
      for (let repetitions = 0; ; repetitions++) {
        try {
          yield* model.step(request);
          return;
        } catch (error) {
          request.signal.throwIfAborted();
          const failure = toProviderFailure(error);
          const milliseconds = getRetryDelay(failure, repetitions, waitedMs);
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
