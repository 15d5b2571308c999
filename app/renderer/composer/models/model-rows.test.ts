/*
 * Checks which rows the model list offers for different provider connections. `offered` groups a
 * small catalog by provider, turns the groups into rows and writes each row as one string, so that
 * a test can compare order, group, marks and title at once.
 */
import { expect, it } from 'vitest';
import type {
  CatalogModel,
  ProviderAvailability,
} from '../../services/cloud/credentials/model-selection';
import { groupCatalogByProvider } from './model-groups';
import { createModelRows } from './model-rows';

const model = (
  provider: string,
  label: string,
  facts: Partial<CatalogModel> = {},
): CatalogModel => ({
  model_selection: { provider, model_id: label },
  model_id: label,
  label,
  provider,
  ...facts,
});

/**
 * Serves as the selected model in these tests, so its row carries the "✓" whenever it is listed.
 */
const GPT = model('openai', 'GPT', { codex_subscription_supported: true, help: 'Quick' });

/**
 * No provider is connected unless `facts` says so. Gemini, "Old" and "Extra" are in the catalog so
 * that the expected rows prove they are left out.
 */
const availability = (facts: Partial<ProviderAvailability>): ProviderAvailability => ({
  anthropic: false,
  openai: false,
  google: false,
  default_model_selection: GPT.model_selection,
  model_catalog: [
    model('google', 'Gemini'),
    model('anthropic', 'Opus'),
    GPT,
    model('openai', 'Old', { user_selectable: false }),
    model('anthropic', 'Extra', { default_enabled: false }),
  ],
  ...facts,
});

/**
 * Formats a row as "group: marks label (title)", where "✓" means selected and "✗" means disabled.
 * A model without a title therefore ends in "(undefined)".
 */
const offered = (facts: Partial<ProviderAvailability>, onConnect?: () => void) => {
  const availableProviders = availability(facts);
  const choice = {
    value: GPT.model_selection,
    availableProviders,
    selectionActive: true,
    onChoose: () => {},
    onConnect,
  };
  return groupCatalogByProvider(availableProviders).flatMap((group) =>
    createModelRows(group, choice).map(
      ({ label, title, disabledReason, isSelected }) =>
        `${group.label}: ${isSelected ? '✓' : ''}${disabledReason ? '✗' : ''}${label} (${title})`,
    ),
  );
};

it.each([
  [
    'only “Connect” if no provider is connected',
    {},
    [
      'OpenAI: Connect (Connect OpenAI in Settings)',
      'Claude: Connect (Connect Claude in Settings)',
    ],
  ],
  [
    'the models of a connected provider',
    { anthropic: true },
    ['OpenAI: Connect (Connect OpenAI in Settings)', 'Claude: Opus (undefined)'],
  ],
  [
    'the models that a subscription includes',
    { codex_subscription_connected: true },
    ['OpenAI: ✓GPT (Quick)', 'Claude: Connect (Connect Claude in Settings)'],
  ],
  [
    'a model that is not an AI under “Built in” instead of under its provider',
    {
      model_catalog: [
        model('openrouter', 'Kimi', { available: false }),
        model('openrouter', 'Rehearsal', { is_ai: false }),
      ],
      openrouter: true,
    },
    ['OpenRouter: Connect (Connect OpenRouter in Settings)', 'Built in: Rehearsal (undefined)'],
  ],
])('lists %s', (_case, facts, rows) => {
  // The callback does nothing, but its presence is what allows "Connect" rows.
  expect(offered(facts, () => {})).toEqual(rows);
});

// Without `onConnect`, `createModelRows` lists the models themselves, disabled, and the title
// gives the reason. The selected model keeps its mark although it can't be used.
it('the list of models asks for an API key if the application has no settings for connecting a provider', () => {
  expect(offered({})).toEqual([
    'OpenAI: ✓✗GPT (Add a OpenAI API key to use this model)',
    'Claude: ✗Opus (Add a Claude API key to use this model)',
  ]);
});
