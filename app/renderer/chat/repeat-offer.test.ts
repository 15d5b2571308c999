/*
 * Checks when a prompt that no AI has read may be offered again, and with which model. The
 * table-driven cases call the plain functions with hand-made facts, while the last test runs the
 * hook through successive renders, since its result depends on what earlier renders showed.
 * Between them, a test writes prompt marks and reads them back through a freshly loaded module.
 */
import { renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import { isUnheard, modelForRepeat } from './repeat-offer';
import { unheardPrompts } from './unheard-prompts';
import type { ChatSession } from './use-chat-session';
import { useRepeatOffer } from './use-repeat-offer';

const sol = { provider: 'openai', model_id: 'sol' };
const opus = { provider: 'anthropic', model_id: 'opus' };
const rehearsal = { provider: 'openrouter', model_id: 'rehearsal' };
const entry = (model_selection: typeof sol, is_ai = true) => ({
  ...{ model_selection, is_ai, model_id: model_selection.model_id },
  ...{ provider: model_selection.provider, label: model_selection.model_id },
});
/**
 * The overrides are spread last, so a case can connect a provider or replace the whole catalog, as
 * the case with the rehearsal alone does.
 */
const providers = (connected: Partial<ProviderAvailability>): ProviderAvailability => ({
  ...{ anthropic: false, openai: false, google: false, default_model_selection: sol },
  model_catalog: [entry(sol), entry(opus), entry(rehearsal, false)],
  ...connected,
});

// Columns after the name: the chat's selected model, the provider overrides, whether the prompt
// counts as unheard, and the model to repeat it with.
it.each([
  ['nothing is connected', rehearsal, {}, true, null],
  ['a provider is connected', rehearsal, { anthropic: true }, false, opus],
  ['the chat has a real model', sol, { anthropic: true }, false, null],
  [
    'only the rehearsal can be used',
    rehearsal,
    { model_catalog: [entry(rehearsal, false)] },
    true,
    null,
  ],
])('offers a prompt again when %s', (_case, selection, connected, unheard, model) => {
  const facts = {
    ...{ selection, providers: providers(connected) },
    ...{ prompt: 'Build it', isTurnActive: false },
  };
  expect(isUnheard(facts)).toBe(unheard);
  expect(modelForRepeat(facts)).toEqual(model);
  // An active turn suppresses the repeat even in the case that yields opus otherwise.
  expect(modelForRepeat({ ...facts, isTurnActive: true })).toBeNull();
});

it('remembers over a restart which prompts no AI has read', async () => {
  // The loop makes 51 additions, from 0 to 50, one more than the list keeps, so "prompt 0" drops
  // out.
  for (let count = 0; count <= 50; count++) unheardPrompts.add(`prompt ${count}`);
  unheardPrompts.delete('prompt 7');
  // Without the reset, the import below would return the module instance already in memory and
  // prove nothing about a restart.
  vi.resetModules();
  const { unheardPrompts: later } = await import('./unheard-prompts');
  expect(['prompt 0', 'prompt 1', 'prompt 7', 'prompt 50'].map(later.has)).toEqual([
    ...[false, true, false, true],
  ]);
});

it('offers no prompt after one that an AI could read', () => {
  const session = (...prompts: string[]) =>
    ({
      ...{ thread: { stoppableCommandId: null }, pendingTurn: null, runtime: {} },
      // Who lets the choice to Vostrel keeps what he chose before.
      parts: { model: { modelSelection: rehearsal }, auto: { option: { active: true } } },
      liveRows: prompts.map((content) => ({ type: 'user', content, clientMessageId: content })),
    }) as unknown as ChatSession;
  const { result, rerender } = renderHook(
    ([chat, connected]) => useRepeatOffer(chat, providers(connected), () => {}),
    { initialProps: [session('a'), {}] as [ChatSession, Partial<ProviderAvailability>] },
  );
  expect(result.current).toBeNull();
  // Same prompt as before, now with a provider connected: this change alone brings up the offer.
  rerender([session('a'), { anthropic: true }]);
  expect(result.current?.action?.label).toBe('Ask again');
  // Prompt "b" first appears while a provider is connected, and being the latest prompt, it ends
  // the offer for "a".
  rerender([session('a', 'b'), { anthropic: true }]);
  expect(result.current).toBeNull();
});
