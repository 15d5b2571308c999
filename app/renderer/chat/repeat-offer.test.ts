import { expect, it, vi } from 'vitest';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import { isUnheard, modelForRepeat } from './repeat-offer';
import { unheardChats } from './unheard-chats';

const sol = { provider: 'openai', model_id: 'sol' };
const opus = { provider: 'anthropic', model_id: 'opus' };
const rehearsal = { provider: 'openrouter', model_id: 'rehearsal' };
const entry = (model_selection: typeof sol, is_ai = true) => ({
  ...{ model_selection, is_ai, model_id: model_selection.model_id },
  ...{ provider: model_selection.provider, label: model_selection.model_id },
});
const providers = (connected: Partial<ProviderAvailability>): ProviderAvailability => ({
  ...{ anthropic: false, openai: false, google: false, default_model_selection: sol },
  model_catalog: [entry(sol), entry(opus), entry(rehearsal, false)],
  ...connected,
});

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
  expect(modelForRepeat({ ...facts, isTurnActive: true })).toBeNull();
});

it('remembers over a restart which chats no AI has read', async () => {
  for (let count = 0; count <= 50; count++) unheardChats.add(`chat ${count}`);
  unheardChats.delete('chat 7');
  vi.resetModules();
  const { unheardChats: later } = await import('./unheard-chats');
  expect(['chat 0', 'chat 1', 'chat 7', 'chat 50'].map(later.has)).toEqual([
    ...[false, true, false, true],
  ]);
});
