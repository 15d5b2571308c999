/*
 * Checks how the hook decides between the user's model and one chosen by the service, and when it
 * offers "Auto". `openPage` renders the hook against a stubbed service that answers availability
 * checks and choice requests separately. Pages opened within a test have their own query cache but
 * share `localStorage` and the listeners for the account's intent, just like several chats in one
 * window. Tests therefore open more than one page to check what is remembered and what is passed
 * on.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { credentialChannels } from '../../../shared/channels/credentials';
import type { RoutingRequest } from '../../conversation/sending/submission-inputs';
import { createAccountQueryClient } from '../../services/cloud/account-query-client';
import {
  createServiceResponse,
  type SentRequest,
  stubCloudService,
} from '../../services/cloud/service-fixture';
import { storeRoutingIntent } from './routing-intent';
import { useAutoModelRouting } from './use-auto-model-routing';

const GPT = { provider: 'openai', model_id: 'gpt' };
const OPUS = { provider: 'anthropic', model_id: 'opus' };
/**
 * The classifier must be the one that the hook asked for, as `resolve` rejects a choice made by
 * another.
 */
const CHOICE = { model_selection: OPUS, funding_kind: 'personal', routing_classifier: 'jev' };
const AVAILABLE = { available: true, classifier_options: [{ id: 'jev', available: true }] };
const PROVIDERS = {
  anthropic: true,
  openai: true,
  google: false as const,
  default_model_selection: GPT,
  model_catalog: [],
};
/**
 * `queuedBehind` is null, so no running model has to be kept and the service is asked to choose.
 */
const PROMPT = {
  conversationId: 'c1',
  commandId: 'turn',
  content: 'Hello',
  mimeTypes: [],
  context: { command_kind: 'send' },
  queuedBehind: null,
} as unknown as RoutingRequest;

/**
 * Builds the error response with which the service refuses a request; the hook tells refusals
 * apart by status and code.
 */
const refusal = (status: number, code: string, message = code) =>
  createServiceResponse({ error: { code, message } }, status);

/** Renders the hook for an account whose service returns the given availability and model choices. */
function openPage(availability: unknown, choose: (request: SentRequest) => unknown = () => CHOICE) {
  // Paths ending in "availability" get the fixed answer. Other requests go to `choose`, which can
  // answer differently each time.
  const service = stubCloudService((request) =>
    request.path.endsWith('availability') ? availability : choose(request),
  );
  const client = createAccountQueryClient('ada');
  const saveSelection = vi.fn();
  const page = renderHook(
    ({ modelSelection }) =>
      useAutoModelRouting({
        accountId: 'ada',
        modelSelection,
        availableProviders: PROVIDERS,
        arePreferencesResolved: true,
        saveSelection,
      }),
    {
      initialProps: { modelSelection: GPT as typeof GPT & { effort?: string } },
      wrapper: ({ children }) => (
        <QueryClientProvider client={client}>{children}</QueryClientProvider>
      ),
    },
  );
  // A function, because `result.current` is replaced on each render and a stored value would
  // become outdated.
  const auto = () => page.result.current;
  // Counts the choice requests sent so far, which shows whether a prompt really asked the service.
  const choices = () => service.sent.filter(({ path }) => path.endsWith('choice')).length;
  return { ...service, client, page, auto, choices };
}

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
// The intent and the last shown state are kept in `localStorage`, so without clearing it a manual
// choice would carry over into the next test.
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  localStorage.clear();
});

it('lets the service choose a model for each prompt until the user chooses one', async () => {
  const { auto, choices } = openPage(AVAILABLE);
  // Auto must choose a model even if the hook is still checking whether Auto is available.
  expect(await auto().resolve(PROMPT)).toMatchObject(CHOICE);
  await waitFor(() => expect(auto().option?.active).toBe(true));
  // A prompt queued behind a running one gets back the very model it was given, without a request.
  expect(await auto().resolve({ ...PROMPT, queuedBehind: OPUS })).toBe(OPUS);

  act(() => auto().selectManual());
  expect(auto().option?.active).toBe(false);
  expect(await auto().resolve(PROMPT)).toBe(GPT);
  // Just the first prompt asked the service; the queued one and the one after `selectManual` did
  // not.
  expect(choices()).toBe(1);
  // The new page has an empty query cache, so its manual mode can only come from storage.
  const later = openPage(AVAILABLE);
  await waitFor(() => expect(later.auto().option?.disabledReason).toBeUndefined());
  expect(later.auto().option?.active).toBe(false);

  // Choosing “Auto” in one chat must also change the other open chat.
  act(() => later.auto().option?.onSelect?.());
  expect([auto().option?.active, later.auto().option?.active]).toEqual([true, true]);
  act(() => storeRoutingIntent('ada', 'manual'));
  expect([auto().option?.active, later.auto().option?.active]).toEqual([false, false]);
});

it('keeps “Auto” selected as the model until the service reports whether it is still available', async () => {
  const first = openPage(AVAILABLE);
  // Nothing is stored yet, so the hook can't tell what to show and reports that it is waiting.
  expect(first.auto().option).toMatchObject({ active: false, isAwaited: true });
  await waitFor(() => expect(first.auto().option?.active).toBe(true));

  const second = openPage(refusal(404, 'auto_routing_disabled'));
  // The first page stored "auto", which the second shows until its own check has finished.
  expect(second.auto().option?.active).toBe(true);
  await waitFor(() => expect(second.auto().option).toBeUndefined());

  // The refusal made the second page store that "Auto" was not active, so the third neither shows
  // it nor waits.
  expect(openPage(AVAILABLE).auto().option).toMatchObject({ active: false, isAwaited: false });
});

it('a prompt uses the selected model if automatic model selection is disabled for the account', async () => {
  const { auto, choices, client } = openPage(refusal(404, 'auto_routing_disabled'));
  expect(await auto().resolve(PROMPT)).toBe(GPT);
  await waitFor(() => expect(auto().option).toBeUndefined());
  // Being turned off is a settled answer, and the prompt was resolved without a choice request.
  expect([auto().settled, choices()]).toEqual([true, 0]);

  // The next check fails.
  stubCloudService(() => createServiceResponse({}, 503));
  // Makes the query check again, as it refetches whenever the window regains attention.
  act(() => void window.dispatchEvent(new Event('visibilitychange')));
  await waitFor(() => expect(client.getQueryState(['auto-availability'])?.status).toBe('error'));
  // The failed check leaves the earlier "off" in the cache, and that outranks the error. Otherwise
  // the prompt would be rejected.
  expect(await auto().resolve(PROMPT)).toBe(GPT);
  expect(auto().option).toBeUndefined();
});

it.each([
  [
    'why the classifier is unavailable',
    { ...AVAILABLE, classifier_options: [{ id: 'jev', available: false, detail: 'No credits.' }] },
    'No credits.',
  ],
  [
    'that no model is available',
    { available: false },
    'Auto has no eligible model. Check model access in Settings.',
  ],
  [
    'that the check failed',
    refusal(500, 'broken'),
    'Auto could not check model access. Try again shortly or choose a model manually.',
  ],
])('rejects prompts with an error that says %s', async (_case, answer, reason) => {
  // A prompt is rejected rather than sent with the selected model, because the user still expects
  // "Auto" to choose.
  const { auto } = openPage(answer);
  await expect(auto().resolve(PROMPT)).rejects.toThrow(reason);
  await waitFor(() => expect(auto().option?.disabledReason).toBeTruthy());
  expect(auto().option?.active).toBe(false);
});

it.each([
  [
    'rejects a prompt if the model of the chat changes',
    (page: ReturnType<typeof openPage>) => page.page.rerender({ modelSelection: OPUS }),
    true,
  ],
  [
    'rejects a prompt if the user selects a model',
    (page: ReturnType<typeof openPage>) => act(() => page.auto().selectManual()),
    true,
  ],
  [
    'accepts the chosen model if only the effort changes',
    (page: ReturnType<typeof openPage>) =>
      page.page.rerender({ modelSelection: { ...GPT, effort: 'high' } }),
    false,
  ],
])('%s while the service is choosing a model', async (_case, change, isStale) => {
  // Holds back the service's answer, so that the test can change something while the request is
  // pending.
  let answer = (_choice: unknown) => {};
  const page = openPage(AVAILABLE, () => new Promise((resolve) => (answer = resolve)));
  const sending = page.auto().resolve(PROMPT);
  // The change must come after the request was sent. An earlier one would simply be used as the
  // current selection and make nothing stale.
  await waitFor(() => expect(page.choices()).toBe(1));
  change(page);
  answer(CHOICE);
  if (isStale) await expect(sending).rejects.toThrow('Model changed while Auto was choosing.');
  else expect(await sending).toMatchObject(CHOICE);
});

it("before a model is chosen automatically, this computer's AI subscriptions are checked again if the last check has expired", async () => {
  // The first choice request is refused because the check has expired, and the second succeeds.
  // The caller sees just the final choice.
  const answers = [refusal(409, 'subscription_check_expired'), CHOICE];
  const { auto, bridge } = openPage(AVAILABLE, () => answers.shift());
  const recheck = vi.fn(() => ({}) as never);
  bridge.answer(credentialChannels.recheckMachine, recheck);
  expect(await auto().resolve(PROMPT)).toMatchObject(CHOICE);
  expect(recheck).toHaveBeenCalledOnce();
});

// The availability check still succeeds here, so the refusal arrives with the choice itself. The
// hook then stores "off" in the query cache, which removes the option without another check.
it('no longer offers “Auto” as a model after the service has reported that it is turned off', async () => {
  const { auto } = openPage(AVAILABLE, () => refusal(404, 'auto_routing_disabled'));
  await expect(auto().resolve(PROMPT)).rejects.toThrow('Auto was turned off.');
  await waitFor(() => expect(auto().option).toBeUndefined());
});
