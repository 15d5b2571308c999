/*
 * Checks which models count as usable and which one replaces an unusable selection. The cases
 * share one small catalog and vary only the user's credentials and enabled models, which
 * `availability` lays over a default without any. The last test covers the step before that, in
 * which the service's configuration becomes such an availability.
 */
import { describe, expect, it } from 'vitest';
import {
  type CatalogModel,
  effectiveDefaultModel,
  firstUsableCatalogModel,
  hasCredentialsForModel,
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
/**
 * `personal_credential_provider` takes the place of `provider` in the credential check, so an
 * OpenAI key doesn't unlock this model.
 */
const ROUTED = model('openai', 'routed', { personal_credential_provider: 'openrouter' });

/**
 * The catalog's order matters: the hidden and the optional model come before `CLAUDE`, so a search
 * for the first usable model has to skip both. The default is `GPT`, which is unusable until an
 * OpenAI key or a subscription is added.
 */
const availability = (facts: Partial<ProviderAvailability> = {}): ProviderAvailability => ({
  anthropic: false,
  openai: false,
  google: false,
  default_model_selection: GPT.model_selection,
  model_catalog: [HIDDEN, OPTIONAL, CLAUDE, GPT, ROUTED],
  ...facts,
});

describe('isModelUsable', () => {
  it.each<[string, CatalogModel, Partial<ProviderAvailability>, boolean]>([
    ['returns true if the provider’s key is available', CLAUDE, { anthropic: true }, true],
    ['returns false without the provider’s key', CLAUDE, { openai: true }, false],
    [
      'returns true if a subscription includes the model',
      GPT,
      { codex_subscription_connected: true },
      true,
    ],
    ['returns false if the state of the subscription is unknown', GPT, {}, false],
    [
      'returns true if another provider that offers the model has a key',
      ROUTED,
      { openrouter: true },
      true,
    ],
    [
      'returns false if the model needs the key of another provider',
      ROUTED,
      { openai: true },
      false,
    ],
    ['returns false if the model can’t be selected', HIDDEN, { anthropic: true }, false],
    [
      'returns false if the user hasn’t enabled an optional model',
      OPTIONAL,
      { anthropic: true },
      false,
    ],
    [
      'returns true if the user has enabled an optional model',
      OPTIONAL,
      { anthropic: true, enabled_model_ids: ['optional'] },
      true,
    ],
  ])('%s', (_case, { model_selection }, facts, expected) => {
    // Only the selection is passed, so the facts about the model have to be found through the
    // catalog.
    expect(isModelUsable(model_selection, availability(facts))).toBe(expected);
  });
});

it('hasCredentialsForModel returns true for a hidden model if the user has connected the model’s provider', () => {
  const withClaude = availability({ anthropic: true });
  expect(hasCredentialsForModel(HIDDEN.model_selection, withClaude)).toBe(true);
});

// `toBe` compares identity, so the functions must return the catalog's own selection object, not a
// copy.
it('a selected model that can’t be used is replaced, unless there is no usable one', () => {
  const withClaude = availability({ anthropic: true });
  expect(firstUsableCatalogModel(withClaude)).toBe(CLAUDE.model_selection);
  // With only an Anthropic key, the default `GPT` is unusable, so the first usable model takes its
  // place.
  expect(effectiveDefaultModel(withClaude)).toBe(CLAUDE.model_selection);
  expect(usableModelSelection(HIDDEN.model_selection, withClaude)).toBe(CLAUDE.model_selection);
  // Without credentials, the replacement would be `GPT`, which is just as unusable, so the
  // original selection stays.
  expect(usableModelSelection(HIDDEN.model_selection, availability())).toBe(HIDDEN.model_selection);
});

it('providerAvailabilityFromConfig leaves out the subscription’s state if the service doesn’t report it', () => {
  const configuration = {
    providers: [
      { provider: 'openai', configured: true, validation_status: 'valid' as const },
      { provider: 'anthropic', configured: true, validation_status: 'invalid' as const },
    ],
    default_model_selection: GPT.model_selection,
    model_catalog: [],
  };
  // `machine` is missing here, so its spread adds no key. That keeps an unknown state distinct
  // from false.
  const withoutMachine = providerAvailabilityFromConfig(configuration);
  // Both providers are configured, but only the one whose key is `valid` counts.
  expect(withoutMachine).toMatchObject({ openai: true, anthropic: false });
  expect(withoutMachine).not.toHaveProperty('codex_subscription_connected');
  const withMachine = providerAvailabilityFromConfig({
    ...configuration,
    machine: { codex: null },
  });
  // A reported `machine` without Codex data means that no subscription is connected, so the state
  // is false instead of missing.
  expect(withMachine.codex_subscription_connected).toBe(false);
});
