/*
 * Tests how prompts are submitted, replayed and given their git context, with simulated backends
 * and conversation records. The first group changes shared variables that the fake backend reads
 * on each call, and records in `sent` what would reach the runtime. The second group drives the
 * context service with a clock set by hand and counts the calls to its sources. Both groups create
 * their service anew before each test, so no cache carries over.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ConversationGitMetadata } from '../../../features/project-source/contract/git-context';
import type { PublishStatePromptSummary } from '../../../features/project-source/main/workspace/observation/prompt-git-context';
import type { PromptSubmissionPayload } from '../../../shared/prompt-submission';
import { createHostCommandService, type PreparedPromptSubmission } from './host-command-service';
import { PromptContextService } from './prompt-context-service';
import { createSubmitPromptRequest } from './submit-prompt-request';

// Silences the warning that is logged when a prompt goes out without its context.
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The IDs stay the same unless overridden, so two calls with different messages look like a retry
 * of one prompt.
 */
const payload = (change: Partial<PromptSubmissionPayload> = {}): PromptSubmissionPayload => ({
  conversationId: 'c',
  clientMessageId: 'm',
  message: 'Hello',
  modelSelection: { provider: 'openai', model_id: 'a' },
  ...change,
});

describe('submitting a prompt', () => {
  const sent: PreparedPromptSubmission[] = [];
  // Thrown by the fake backend if truthy, after the submission has been recorded.
  let failure: unknown;
  let availability: {
    connected: boolean;
    promptSubmissionAvailable: boolean;
    reconnecting: boolean;
  };
  let isReady: boolean;
  const buildForSubmit = vi.fn(async () => ({ git_prompt_context: null }));
  let service: ReturnType<typeof createHostCommandService>;

  beforeEach(() => {
    sent.length = 0;
    failure = null;
    isReady = true;
    availability = { connected: true, promptSubmissionAvailable: true, reconnecting: false };
    // Resets the mock because the timeout test leaves it with a promise that never settles.
    buildForSubmit.mockReset().mockResolvedValue({ git_prompt_context: null });
    service = createHostCommandService({
      promptContextService: { buildForSubmit },
      getBackend: () => ({
        // Functions rather than fixed values, so a test can change the state after the service has
        // been created.
        isReady: () => isReady,
        getRuntimeAvailability: () => availability,
        cancelSidecarConversation: async () => {},
        async submitSidecarPrompt(submission) {
          sent.push(submission);
          if (failure) throw failure;
          return { status: 'accepted', commandId: 'm' };
        },
      }),
    });
  });

  it("is refused while the runtime isn't available", async () => {
    availability = { connected: false, promptSubmissionAvailable: false, reconnecting: true };
    const refusal = { admissionRejected: true, classification: 'transient_retryable' };
    expect(await service.submitPrompt(payload())).toMatchObject({
      ...refusal,
      error: 'Reconnecting to Vostrel. Your draft is preserved.',
      retryable: true,
    });
    // Without a reconnection under way, the same refusal is no longer marked as retryable.
    availability.reconnecting = false;
    expect(await service.submitPrompt(payload())).toMatchObject({ ...refusal, retryable: false });
    // Readiness is checked before availability, so this error now hides the connection message.
    isReady = false;
    expect(await service.submitPrompt(payload())).toMatchObject({ error: 'Backend not ready' });
    // All three refusals came before the submission, so nothing reached the backend.
    expect(sent).toEqual([]);
  });

  // Each row gives a name, the thrown error, the expected failure, and whether the first prompt is
  // kept for the retry.
  it.each<[string, unknown, object, keeps: boolean]>([
    [
      'an unknown outcome',
      { code: 'prompt_submission_ambiguous', classification: 'submission_ambiguous' },
      { classification: 'submission_ambiguous', admissionRejected: false, retryable: true },
      true,
    ],
    ['whatever else', 'text', { code: 'prompt_submission_ambiguous' }, true],
    [
      "the runtime's refusal",
      { code: 'runtime_session_changed' },
      { classification: 'transient_retryable', admissionRejected: true },
      false,
    ],
    [
      "a refusal that the runtime isn't sure of",
      { code: 'runtime_unknown', classification: 'submission_ambiguous' },
      { admissionRejected: false },
      true,
    ],
    [
      'a model that does not take it',
      { code: 'unsupported_model' },
      { error: 'The prompt could not be sent.', retryable: false, admissionRejected: false },
      false,
    ],
    [
      'a defect',
      { code: 'sidecar_internal_error', classification: 'terminal_actionable' },
      { retryable: false },
      true,
    ],
  ])(
    'again after %s sends the first prompt again, unless it was definitely rejected',
    async (_name, error, expected, keeps) => {
      failure = error;
      expect(await service.submitPrompt(payload())).toMatchObject({ success: false, ...expected });
      failure = null;
      // The same IDs with another text show which data is sent: the kept "Hello", or "Other" if
      // the entry was dropped.
      expect(await service.submitPrompt(payload({ message: 'Other' }))).toMatchObject({
        success: true,
        commandId: 'm',
      });
      expect(sent.map(({ message }) => message)).toEqual(['Hello', keeps ? 'Hello' : 'Other']);
      // The successful retry has removed the entry, so the same IDs now carry a new text in every
      // row.
      await service.submitPrompt(payload({ message: 'New' }));
      expect(sent.at(-1)?.message).toBe('New');
    },
  );

  it('sends the new text if an earlier attempt with the same message ID has failed and was discarded', async () => {
    // An error without a known code has an unclear outcome, so the prompt is kept until it is
    // settled.
    failure = new Error('cut');
    await service.submitPrompt(payload());
    expect(service.settlePrompt('c', 'm')).toBe(true);
    // The first call removed the entry, so there is nothing left to forget.
    expect(service.settlePrompt('c', 'm')).toBe(false);
    await service.submitPrompt(payload({ message: 'Other' }));
    expect(sent.at(-1)?.message).toBe('Other');
  });

  it('continues without the git context if reading that takes too long', async () => {
    vi.useFakeTimers();
    // A promise that never settles, so only the time limit can end the wait.
    buildForSubmit.mockReturnValue(new Promise(() => {}));
    const submitting = service.submitPrompt(payload({ effectivePreparationElapsedMs: 120 }));
    // Exactly the time budget for the context. With less, the submission would still be waiting.
    await vi.advanceTimersByTimeAsync(750);
    expect(await submitting).toMatchObject({ success: true });
    expect(sent[0]?.promptContext).toBeUndefined();
    // The 120 ms passed in plus the 750 ms of waiting give at least 870 ms.
    expect(sent[0]?.effectivePreparationElapsedMs).toBeGreaterThanOrEqual(870);
    buildForSubmit.mockClear();
    // Promoting an interrupt must not even ask for the context.
    await service.submitPrompt(payload({ intent: { mode: 'promote_interrupt' } }));
    expect(buildForSubmit).not.toHaveBeenCalled();
  });

  it('sends times in whole milliseconds, and omits missing values', () => {
    const request = createSubmitPromptRequest(
      payload({
        preparationElapsedMs: 1.6,
        effectivePreparationElapsedMs: -3,
        defaultCodingExecutor: null,
      }),
    );
    // 1.6 is rounded to 2, the negative time is raised to 0, and null becomes undefined.
    expect(request).toMatchObject({
      preparationElapsedMs: 2,
      effectivePreparationElapsedMs: 0,
      defaultCodingExecutor: undefined,
      actorIntentMode: 'send',
      attachmentFilenames: [],
      promptRuntimeContext: undefined,
    });
  });
});

describe('the git context of a prompt', () => {
  let git: ConversationGitMetadata | null;
  let role: string;
  let now: number;
  // Holds just the fields that these tests look at; the cast covers the rest.
  const bindingTo = (branch: string, updated_at: string) =>
    ({ mode: 'local', branch, updated_at }) as ConversationGitMetadata;
  // Reads `git` and `role` when called, so a changed value shows up in the next read but not in a
  // cached record.
  const getConversation = vi.fn(async (_id: string) => ({ metadata: { git }, access_role: role }));
  const promptContext = vi.fn(async (binding: ConversationGitMetadata) => ({
    git: binding,
    publishState: {
      freshness: 'fresh',
      updatedAt: 'seen',
      refreshInProgress: false,
      staged: 0,
    } as PublishStatePromptSummary,
    pullRequestContext: null,
  }));
  let service: PromptContextService;

  beforeEach(() => {
    git = bindingTo('a', 'one');
    role = 'owner';
    now = 0;
    getConversation.mockClear();
    promptContext.mockClear();
    const gitContextService = { promptContext };
    service = new PromptContextService({ getConversation, gitContextService, now: () => now });
  });

  it("is based on the conversation's saved git metadata instead of a local checkout if the user is a collaborator", async () => {
    expect(await service.buildForSubmit('c')).toMatchObject({
      git_prompt_context: { freshness: 'fresh', staged: 0, updated_at: 'seen' },
    });
    role = 'collaborator';
    // A new conversation ID is needed, as the record of "c" is cached with the owner role.
    expect(await service.buildForSubmit('d')).toEqual({
      git_prompt_context: expect.objectContaining({ freshness: 'cached', updated_at: 'one' }),
    });
    // The one call came from the owner; the collaborator's context was built without it.
    expect(promptContext).toHaveBeenCalledTimes(1);
    git = null;
    expect(await service.buildForSubmit('e')).toBeUndefined();
  });

  it('is built from a cached conversation record for up to 30 seconds', async () => {
    await service.buildForSubmit('c');
    // The update time matches the cached record, so this causes no new read.
    service.prefetch('c', 'one');
    now = 29_999;
    await service.buildForSubmit('c');
    expect(getConversation).toHaveBeenCalledTimes(1);
    // Another update time discards the record, and the second read starts at 29,999.
    service.prefetch('c', 'two');
    expect(getConversation).toHaveBeenCalledTimes(2);
    // The clock is now at 59,999, so the second record is exactly 30,000 ms old and has expired.
    now += 30_000;
    await service.buildForSubmit('c');
    expect(getConversation).toHaveBeenCalledTimes(3);
  });

  it("is not reused if reading it has failed, or if the chat's git metadata has changed meanwhile", async () => {
    let answer = (_conversation: Awaited<ReturnType<typeof getConversation>>) => {};
    // Holds back the first read, so that the test can invalidate the record while it is loading.
    getConversation.mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)));
    const building = service.buildForSubmit('c');
    // The aborted signal rejects this caller alone; `building` goes on waiting for the shared
    // read.
    const cancelled = service.buildForSubmit('c', AbortSignal.abort(new Error('too late')));
    await expect(cancelled).rejects.toThrow('too late');
    service.invalidate('c');
    git = bindingTo('new', 'two');
    // The old record arrives after the invalidation, so the build must read again and end up with
    // the "new" branch.
    answer({ metadata: { git: bindingTo('old', 'one') }, access_role: 'owner' });
    expect(await building).toMatchObject({ git_prompt_context: { branch: 'new' } });
    getConversation.mockRejectedValueOnce(new Error('offline'));
    await expect(service.buildForSubmit('d')).rejects.toThrow('offline');
    // The failed read was removed from the cache, so the same conversation can be loaded at once.
    expect(await service.buildForSubmit('d')).toBeDefined();
  });
});
