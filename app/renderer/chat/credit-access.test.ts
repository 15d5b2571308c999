import { expect, it } from 'vitest';
import type { CreditWallet } from '../services/cloud/credentials/credits';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import { type CreditFacts, creditAccess, modelAccess } from './credit-access';

const entry = (id: string) => ({
  model_selection: { provider: 'openrouter', model_id: id } as const,
  model_id: id,
  label: id,
  provider: 'openrouter',
  capabilities: ['chat'],
});
const select = (model_id: string) => ({ provider: 'openrouter', model_id }) as const;

const own: ProviderAvailability = {
  anthropic: false,
  openai: false,
  google: false,
  default_model_selection: select('free'),
  model_catalog: [entry('free'), entry('paid')],
};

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

it.each<[string, CreditFacts, free: object, paid: object]>([
  [
    'nothing without credits',
    { status: 'unavailable', summary: null, billingEnabled: false },
    { isModelUnavailable: true, hasUsableModel: false },
    { isModelUnavailable: true, hasUsableModel: false },
  ],
  [
    'what the plan includes, and no other model of the same provider',
    wallet(included),
    { isModelUnavailable: false, hasUsableModel: true },
    { isModelUnavailable: true, hasUsableModel: true },
  ],
  [
    'what credits buy',
    wallet(bought),
    { isModelUnavailable: true },
    { isModelUnavailable: false, isBalanceUnconfirmed: false },
  ],
  [
    'nothing on an old balance, which has to be asked for again',
    wallet({ ...bought, stale: true }),
    { isBalanceUnconfirmed: true },
    { isModelUnavailable: true, isBalanceUnconfirmed: true },
  ],
  [
    'nothing for now of what the plan included when the service last answered',
    wallet({ ...included, stale: true }),
    { isModelUnavailable: true, isBalanceUnconfirmed: true, hasUsableModel: true },
    { isModelUnavailable: true, isBalanceUnconfirmed: false, hasUsableModel: false },
  ],
])('lets the user reach %s', (_, credits, free, paid) => {
  const reach = creditAccess(credits, null, own);
  expect(modelAccess(select('free'), reach, own)).toMatchObject(free);
  expect(modelAccess(select('paid'), reach, own)).toMatchObject(paid);
});

it('spends credits only when the user wants that, where they may choose', () => {
  const credits = { ...wallet(bought), walletSpendMode: 'user_choice' };
  expect(creditAccess(credits, false, own).isWalletOn).toBe(false);
  expect(creditAccess(credits, null, own).isWalletOn).toBe(true);
});
