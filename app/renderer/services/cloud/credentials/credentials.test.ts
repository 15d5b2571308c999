import { describe, expect, it } from 'vitest';
import {
  type CatalogModel,
  effectiveDefaultModel,
  firstUsableCatalogModel,
  isModelUsable,
  type ProviderAvailability,
  usableModelSelection,
} from './model-selection';
import { providerAvailabilityFromConfig } from './provider-configuration';

const model = (provider: string, id: string, facts: Partial<CatalogModel> = {}): CatalogModel => ({
  model_selection: { provider, model_id: id },
  model_id: id,
  label: id,
  provider,
  ...facts,
});

const CLAUDE = model('anthropic', 'claude');
const GPT = model('openai', 'gpt', { codex_subscription_supported: true });
const HIDDEN = model('anthropic', 'hidden', { user_selectable: false });
const OPTIONAL = model('anthropic', 'optional', { default_enabled: false });
const ROUTED = model('openai', 'routed', { personal_credential_provider: 'openrouter' });

const availability = (facts: Partial<ProviderAvailability> = {}): ProviderAvailability => ({
  anthropic: false,
  openai: false,
  google: false,
  default_model_selection: GPT.model_selection,
  model_catalog: [HIDDEN, OPTIONAL, CLAUDE, GPT, ROUTED],
  ...facts,
});

describe('a model can be used', () => {
  it.each<[string, CatalogModel, Partial<ProviderAvailability>, boolean]>([
    ['with its provider’s key', CLAUDE, { anthropic: true }, true],
    ['not without one', CLAUDE, { openai: true }, false],
    ['on a subscription', GPT, { codex_subscription_connected: true }, true],
    ['not on a subscription that is unknown', GPT, {}, false],
    ['through another provider’s key', ROUTED, { openrouter: true }, true],
    ['not when only its own provider has one', ROUTED, { openai: true }, false],
    ['not when it is not for choosing', HIDDEN, { anthropic: true }, false],
    ['not before the user has switched it on', OPTIONAL, { anthropic: true }, false],
    [
      'once the user has switched it on',
      OPTIONAL,
      { anthropic: true, enabled_model_ids: ['optional'] },
      true,
    ],
  ])('%s', (_case, { model_selection }, facts, expected) => {
    expect(isModelUsable(model_selection, availability(facts))).toBe(expected);
  });

  it('behind the pickers although it is not for choosing', () => {
    expect(isModelUsable(HIDDEN.model_selection, availability({ anthropic: true }), true)).toBe(
      true,
    );
  });
});

it('replaces a choice only by one that can be used', () => {
  const withClaude = availability({ anthropic: true });
  expect(firstUsableCatalogModel(withClaude)).toBe(CLAUDE.model_selection);
  expect(effectiveDefaultModel(withClaude)).toBe(CLAUDE.model_selection);
  expect(usableModelSelection(HIDDEN.model_selection, withClaude)).toBe(CLAUDE.model_selection);
  expect(usableModelSelection(HIDDEN.model_selection, availability())).toBe(HIDDEN.model_selection);
});

it('does not take silence about this computer for a no', () => {
  const configuration = {
    providers: [
      { provider: 'openai', configured: true, validation_status: 'valid' as const },
      { provider: 'anthropic', configured: true, validation_status: 'invalid' as const },
    ],
    default_model_selection: GPT.model_selection,
    model_catalog: [],
  };
  const silent = providerAvailabilityFromConfig(configuration);
  expect(silent).toMatchObject({ openai: true, anthropic: false });
  expect(silent).not.toHaveProperty('codex_subscription_connected');
  const told = providerAvailabilityFromConfig({ ...configuration, machine: { codex: null } });
  expect(told.codex_subscription_connected).toBe(false);
});
