/*
 * Passes a credit state through getCreditAccess and hands the result, with the same provider
 * record, to getModelAccess for two models of one provider. The plan's fixture covers 'free' and
 * the credits' fixture covers 'paid', so a mix-up between the two ways of paying shows up as a
 * wrong result for one model.
 */
import { expect, it } from 'vitest';
import type { CreditWallet } from '../services/cloud/credentials/credits';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import { type CreditFacts, getCreditAccess, getModelAccess } from './credit-access';

const entry = (id: string) => ({
  model_selection: { provider: 'openrouter', model_id: id } as const,
  model_id: id,
  label: id,
  provider: 'openrouter',
  capabilities: ['chat'],
});
const select = (model_id: string) => ({ provider: 'openrouter', model_id }) as const;

/**
 * No provider is connected here, so a model can become available only through the wallet passed to
 * getCreditAccess.
 */
const own: ProviderAvailability = {
  anthropic: false,
  openai: false,
  google: false,
  default_model_selection: select('free'),
  model_catalog: [entry('free'), entry('paid')],
};

/**
 * The defaults describe a fresh balance with billing on but no wallet_enabled, so isWalletOn stays
 * false until a test adds it. The changes are spread last and therefore win.
 */
const wallet = (changes: Partial<CreditWallet>): CreditFacts => ({
  status: 'ready',
  billingEnabled: true,
  summary: {
    source: 'wallet',
    available_usd: 0,
    available_credits: 0,
    fetched_at: '',
    expires_at: '',
    stale: false,
    allowed_models: [],
    ...changes,
  },
});

const included = { included_usage: { has_capacity: true }, included_models: ['free'] };
const bought = { wallet_enabled: true, available_usd: 5, credit_models: ['paid'] };

// Results are matched partially, so a field left out of a row is not checked. In the last row the
// wallet is off: 'free' counts as unconfirmed because it is in the plan's outdated list, while
// 'paid' is in no list and is simply unavailable.
it.each<[string, CreditFacts, free: object, paid: object]>([
  [
    'no models without credits',
    { status: 'unavailable', summary: null, billingEnabled: false },
    { isModelUnavailable: true, hasUsableModel: false },
    { isModelUnavailable: true, hasUsableModel: false },
  ],
  [
    'the models of their plan, and no others of the same provider',
    wallet(included),
    { isModelUnavailable: false, hasUsableModel: true },
    { isModelUnavailable: true, hasUsableModel: true },
  ],
  [
    'the models that their credits can pay for',
    wallet(bought),
    { isModelUnavailable: true },
    { isModelUnavailable: false, isBalanceUnconfirmed: false },
  ],
  [
    'no models on an outdated balance, which has to be refreshed',
    wallet({ ...bought, stale: true }),
    { isBalanceUnconfirmed: true },
    { isModelUnavailable: true, isBalanceUnconfirmed: true },
  ],
  [
    'no models of their plan while its status is outdated',
    wallet({ ...included, stale: true }),
    { isModelUnavailable: true, isBalanceUnconfirmed: true, hasUsableModel: true },
    { isModelUnavailable: true, isBalanceUnconfirmed: false, hasUsableModel: false },
  ],
])('lets the user use %s', (_, credits, free, paid) => {
  const reach = getCreditAccess(credits, null, own);
  expect(getModelAccess(select('free'), reach, own)).toMatchObject(free);
  expect(getModelAccess(select('paid'), reach, own)).toMatchObject(paid);
});

it('does not pay with credits if the user has chosen not to', () => {
  const credits = { ...wallet(bought), walletSpendMode: 'user_choice' };
  // An explicit false must not fall through to wallet_enabled, whereas null does, because the
  // summary holds no wallet_preference either.
  expect(getCreditAccess(credits, false, own).isWalletOn).toBe(false);
  expect(getCreditAccess(credits, null, own).isWalletOn).toBe(true);
});
