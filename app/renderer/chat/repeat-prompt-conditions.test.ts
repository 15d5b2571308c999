/*
 * Verifies the rules for sending a prompt again after a simulated answer, from the pure conditions
 * up to the hook that shows the offer. The condition functions depend on their arguments alone, so
 * a table covers them. The stored prompt IDs and the hook carry state between calls, so the order
 * of writes and renders in those tests is part of what they check.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import { canRepeatPrompt, wasPromptAnsweredBySimulatedAi } from './repeat-prompt-conditions';
import { promptsAnsweredWithoutAi } from './stored-prompt-ids';
import type { ChatSession } from './use-chat-session';
import { useOfferToResendPrompt } from './use-repeat-prompt-offer';

const sol = { provider: 'openai', model_id: 'sol' };
const opus = { provider: 'anthropic', model_id: 'opus' };
const rehearsal = { provider: 'openrouter', model_id: 'rehearsal' };
const entry = (model_selection: typeof sol, is_ai = true) => ({
  model_selection,
  is_ai,
  model_id: model_selection.model_id,
  provider: model_selection.provider,
  label: model_selection.model_id,
});
const providers = (connected: Partial<ProviderAvailability>): ProviderAvailability => ({
  anthropic: false,
  openai: false,
  google: false,
  default_model_selection: sol,
  model_catalog: [entry(sol), entry(opus), entry(rehearsal, false)],
  ...connected,
});

// The two booleans are the results of wasPromptAnsweredBySimulatedAi and canRepeatPrompt. With
// only anthropic connected, opus can repeat the prompt, sol lacks its own provider, and rehearsal
// is refused because it is itself the simulated model.
it.each([
  ['no provider is connected', rehearsal, {}, true, false],
  ['the provider of the selected model has been connected', opus, { anthropic: true }, false, true],
  ['another provider has been connected', sol, { anthropic: true }, false, false],
  ['the user has selected the rehearsal model', rehearsal, { anthropic: true }, false, false],
])(
  "a prompt with a simulated answer can be sent again only if the selected AI model's provider is connected (case: %s)",
  (_case, selection, connected, unheard, heard) => {
    // With isAuto set to true, canRepeatPrompt would skip the model checks and the selected model
    // would no longer matter.
    const facts = {
      selection,
      providers: providers(connected),
      isAuto: false,
      prompt: 'Build it',
      isTurnActive: false,
    };
    expect(wasPromptAnsweredBySimulatedAi(facts)).toBe(unheard);
    expect(canRepeatPrompt(facts)).toBe(heard);
    expect(canRepeatPrompt({ ...facts, isTurnActive: true })).toBe(false);
  },
);

it('after a restart, the application still knows which prompts were answered without an AI', async () => {
  // Adding "prompt 50" makes 51 IDs, and the write keeps the last 50, which drops "prompt 0".
  // Deleting "prompt 7" afterwards leaves 49.
  for (let count = 0; count <= 50; count++) promptsAnsweredWithoutAi.add(`prompt ${count}`);
  promptsAnsweredWithoutAi.delete('prompt 7');
  // Makes the next import evaluate the module again, so its answers have to come from storage.
  vi.resetModules();
  const { promptsAnsweredWithoutAi: later } = await import('./stored-prompt-ids');
  expect(['prompt 0', 'prompt 1', 'prompt 7', 'prompt 50'].map(later.has)).toEqual([
    false,
    true,
    false,
    true,
  ]);
});

it('after the user has connected an AI provider, the chat offers to send a prompt again that was answered without an AI', () => {
  const handleRetryMessage = vi.fn();
  // Each prompt's text doubles as its message ID and its key in commandsById, so the command's
  // metadata can be found from the row. The asked model is set separately from the chat's current
  // selection, which stays on rehearsal.
  const session = (prompts: string[], asked = rehearsal) =>
    ({
      thread: {
        stoppableCommandId: null,
        threadStore: {
          state: {
            commandsById: new Map(
              prompts.map((id) => [id, { command: { metadata: { model_selection: asked } } }]),
            ),
          },
        },
      },
      chat: { handleRetryMessage },
      pendingTurn: null,
      runtime: {},
      parts: { model: { modelSelection: rehearsal }, auto: { option: { active: true } } },
      liveRows: prompts.map((content) => ({ type: 'user', content, clientMessageId: content })),
    }) as unknown as ChatSession;
  const { result, rerender } = renderHook(
    ([chat, connected]) => useOfferToResendPrompt(chat, providers(connected)),
    { initialProps: [session(['a']), {}] as [ChatSession, Partial<ProviderAvailability>] },
  );
  expect(result.current).toBeNull();
  // The first render showed "a" without a provider; connecting one afterwards triggers the offer.
  rerender([session(['a']), { anthropic: true }]);
  expect(result.current?.action?.label).toBe('Send again');
  rerender([session(['a', 'b']), { anthropic: true }]);
  expect(result.current).toBeNull();
  // The chat offers to send a prompt again if the simulated AI model answered it. The prompt "c" was answered by a real
  // AI model, so the chat must not offer this.
  rerender([session(['c'], opus), {}]);
  // Prompt "c" goes through the same two renders as "a" did. Only the model recorded in its
  // command differs, so that record must be what prevents the offer.
  rerender([session(['c'], opus), { anthropic: true }]);
  expect(result.current).toBeNull();

  // A new ID keeps this part independent of the prompts above, and the render without a provider
  // has to come first.
  rerender([session(['d']), {}]);
  rerender([session(['d']), { anthropic: true }]);
  // The void operator makes the callback return undefined, so act treats it as synchronous
  // whatever onClick returns.
  act(() => void result.current?.action?.onClick());
  expect(handleRetryMessage).toHaveBeenCalledExactlyOnceWith('d');
  // The session still ends with "d", so it is the click that withdraws the offer.
  expect(result.current).toBeNull();
});
