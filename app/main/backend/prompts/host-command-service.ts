/*
 * Checks that the runtime can take a prompt, adds the git context to it, sends it, and turns
 * errors into results for the window. The prepared prompt is kept under its conversation and
 * message IDs from the first attempt on. Success or a definite rejection removes it, while an
 * unclear outcome leaves it for a retry, until `settlePrompt` or `dispose` drops it.
 */
import type { PromptContext } from 'vostrel-sidecar-runtime/services/prompt-runtime-context';
import {
  createSidecarReadinessError,
  SIDECAR_READINESS_UNAVAILABLE_CODE,
} from 'vostrel-sidecar-runtime/services/sidecar-readiness';
import { withDeadline } from '../../../../base/common/deadline';
import type {
  PromptSubmissionPayload,
  PromptSubmissionReceipt,
  PromptSubmissionResult,
} from '../../../shared/prompt-submission';
import type { RuntimeAvailability } from '../runtime-availability';
import type { PromptContextService } from './prompt-context-service';
import { isDefinitelyRejected, structuredPromptIpcError } from './structured-prompt-error';

/** A prompt with the git state of the conversation's checkout, ready to be sent to the agent runtime. */
export type PreparedPromptSubmission = PromptSubmissionPayload & { promptContext?: PromptContext };

export interface PromptBackend {
  isReady(): boolean;
  getRuntimeAvailability(): Pick<
    RuntimeAvailability,
    'connected' | 'promptSubmissionAvailable' | 'reconnecting'
  >;
  submitSidecarPrompt(submission: PreparedPromptSubmission): Promise<PromptSubmissionReceipt>;
  cancelSidecarConversation(conversationId: string, targetCommandId?: string): Promise<void>;
}

export interface HostCommandServiceOptions {
  getBackend: () => PromptBackend | null;
  promptContextService: Pick<PromptContextService, 'buildForSubmit'>;
}

/**
 * The prompt waits at most this long for its context, and is then sent without it.
 */
const PROMPT_CONTEXT_BUDGET_MS = 750;

export type HostCommandService = ReturnType<typeof createHostCommandService>;

/**
 * Used for refusals before anything is prepared or sent, so `admissionRejected` is certain and no
 * replay entry is touched.
 */
const createRejection = (error: string, retryable: boolean): PromptSubmissionResult => ({
  success: false,
  error,
  code: SIDECAR_READINESS_UNAVAILABLE_CODE,
  retryable,
  classification: 'transient_retryable',
  admissionRejected: true,
});

/**
 * Returns the context for a prompt. Returns undefined if reading it takes too long, because sending a prompt must not
 * be delayed.
 */
export async function buildPromptContextForSubmitBestEffort(
  service: HostCommandServiceOptions['promptContextService'],
  conversationId: string,
): Promise<PromptContext | undefined> {
  // The `await` is needed: without it, a rejected promise would pass this `catch` and make the
  // whole submission fail.
  try {
    return await withDeadline(
      (signal) => service.buildForSubmit(conversationId, signal),
      PROMPT_CONTEXT_BUDGET_MS,
      `Optional prompt context exceeded its ${PROMPT_CONTEXT_BUDGET_MS} ms budget`,
    );
  } catch (error) {
    // Logs just the error's name or type, and leaves its message out of the log.
    console.warn(
      '[prompt-context] Failed to enrich prompt submission; continuing without cached context.',
      { conversationId, failure: error instanceof Error ? error.name : typeof error },
    );
    return undefined;
  }
}

/** Creates the service through which all prompts reach the agent runtime. */
export function createHostCommandService({
  getBackend,
  promptContextService,
}: HostCommandServiceOptions) {
  /**
   * The prompts as they were first sent. A retry must send exactly the same data, because it would otherwise be treated
   * as a new prompt.
   */
  const promptReplayCache = new Map<string, Promise<PreparedPromptSubmission>>();
  // The NUL character keeps the two IDs apart, as "a" + "bc" and "ab" + "c" would otherwise give
  // the same key. An empty message ID gives null, and such a prompt is neither cached nor
  // replayed.
  const getCacheKey = (conversationId: string, clientMessageId: string) =>
    clientMessageId ? `${conversationId}\0${clientMessageId}` : null;

  // Runs once per cached prompt. A promoted interrupt skips the git context, and so doesn't wait
  // for it.
  const prepare = async (payload: PromptSubmissionPayload): Promise<PreparedPromptSubmission> => {
    const receivedAt = performance.now();
    // Copied before the first `await`, so that changes the caller makes while the context is
    // loading don't reach the prompt.
    const copy = structuredClone(payload);
    const promptContext =
      payload.intent?.mode === 'promote_interrupt'
        ? undefined
        : await buildPromptContextForSubmitBestEffort(promptContextService, payload.conversationId);
    const { effectivePreparationElapsedMs: elapsed } = copy;
    // Adds the time spent here to what the caller had measured: 120 ms before the call and 750 ms
    // of waiting give at least 870 ms. An unmeasured time stays undefined.
    const effectivePreparationElapsedMs =
      elapsed === undefined ? undefined : elapsed + performance.now() - receivedAt;
    return { ...copy, effectivePreparationElapsedMs, promptContext };
  };

  return {
    async submitPrompt(payload: PromptSubmissionPayload): Promise<PromptSubmissionResult> {
      const backend = getBackend();
      if (!backend?.isReady()) return createRejection('Backend not ready', true);
      const { connected, promptSubmissionAvailable, reconnecting } =
        backend.getRuntimeAvailability();
      // Refuses only if both flags are false, so a prompt can still go out without a connection
      // while submission is reported as available.
      if (!connected && !promptSubmissionAvailable) {
        const message = reconnecting
          ? 'Reconnecting to Vostrel. Your draft is preserved.'
          : 'The backend connection is not available. Your draft is preserved.';
        return createRejection(message, reconnecting);
      }

      const key = getCacheKey(payload.conversationId, payload.clientMessageId);
      const preparation = (key && promptReplayCache.get(key)) || prepare(payload);
      // Stores the promise before anything is awaited, so a second call with the same key shares
      // this preparation even while it is running.
      if (key) promptReplayCache.set(key, preparation);
      // Compares the promise first, because the entry may have been settled and replaced by a
      // newer prompt while this attempt was under way.
      const forget = () => {
        if (key && promptReplayCache.get(key) === preparation) promptReplayCache.delete(key);
      };
      try {
        const receipt = await backend.submitSidecarPrompt(await preparation);
        forget();
        return { success: true, ...receipt };
      } catch (error) {
        const failure = structuredPromptIpcError(error);
        // With an unclear outcome the entry stays, and the next call with these IDs sends the
        // first data again, even if its payload differs.
        if (isDefinitelyRejected(failure)) forget();
        return { success: false, ...failure };
      }
    },

    /**
     * Forgets a prompt that was kept for a retry. Must be called when the window knows whether the prompt was accepted.
     * Returns false if there was no such prompt.
     */
    settlePrompt(conversationId: string, clientMessageId: string): boolean {
      const key = getCacheKey(conversationId, clientMessageId);
      return key !== null && promptReplayCache.delete(key);
    },

    // Unlike `submitPrompt`, this throws if the backend isn't ready, and passes on the backend's
    // errors.
    async cancelConversation(conversationId: string, targetCommandId?: string): Promise<void> {
      const backend = getBackend();
      if (!backend?.isReady()) throw createSidecarReadinessError('Backend not ready');
      await backend.cancelSidecarConversation(conversationId, targetCommandId);
    },

    dispose: (): void => promptReplayCache.clear(),
  };
}
