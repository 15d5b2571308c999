import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { authChannels } from '../../shared/channels/auth';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import type { CredentialReadiness } from '../services/cloud/credentials/provider-configuration';
import {
  createServiceResponse,
  type SentRequest,
  stubCloudService,
} from '../services/cloud/service-fixture';
import {
  getDefaultsForIncludedCredits,
  getDefaultsForNewCodexSubscription,
  shouldDefaultToIncludedCredits,
} from '../services/readiness/initial-preferences';
import { AuthProvider } from '../services/session/auth-provider';
import { authSession } from '../services/session/auth-session';
import { createSessionSnapshot } from '../services/session/session-fixture';
import type { UserPreferences } from '../services/session/user-preferences';
import { defaultUserPreferences } from './preferences/preferences-store';
import { UserPreferencesScope } from './preferences/user-preferences';
import { ReadinessGate } from './readiness-gate';

const READINESS = '/config/credentials/readiness';
const MODEL = { provider: 'openai', model_id: 'gpt' };
const readiness = (facts: Partial<CredentialReadiness> = {}): CredentialReadiness => ({
  onboarding_complete: false,
  providers: [],
  default_model_selection: MODEL,
  model_catalog: [],
  ...facts,
});
const subscribed = readiness({ machine: { codex: { subscription_connected: true } } });

it.each<[string, CredentialReadiness, boolean, wasConnected: boolean | null, isAdopted: boolean]>([
  ['at the first start', subscribed, false, null, true],
  ['if the subscription is new', subscribed, true, false, true],
  ['if the user had already decided against it', subscribed, true, true, false],
  ['if there is no subscription', readiness(), false, null, false],
])(
  'decides whether the agent of a subscription becomes the default %s',
  (_case, state, isPersisted, was, isAdopted) => {
    const chosen = { default_coding_agent: 'claude', default_model_selection: MODEL } as const;
    const preferences = { ...defaultUserPreferences, ...chosen };
    const changes = getDefaultsForNewCodexSubscription(state, { preferences, isPersisted }, was);
    expect(changes).toEqual(isAdopted ? { ...chosen, default_coding_agent: 'codex' } : null);
  },
);

it.each<[CredentialReadiness, Partial<UserPreferences>, boolean]>([
  [readiness(), {}, true],
  [readiness(), { default_funding_mode: 'managed' }, false],
  [readiness({ onboarding_complete: true }), {}, false],
  [readiness({ machine: { claude: { valid: true } } }), {}, false],
  [subscribed, {}, false],
])('uses the included credits by default for %j with %j: %s', (state, preferences, expected) => {
  expect(shouldDefaultToIncludedCredits(state, preferences)).toBe(expected);
});

describe('the application', () => {
  let sent: SentRequest[];
  let bridge: ReturnType<typeof stubCloudService>['bridge'];
  const model = {
    model_selection: MODEL,
    model_id: 'gpt',
    label: 'GPT',
    provider: 'openai',
    capabilities: ['chat'],
  };
  const credits = {
    source: 'wallet',
    available_usd: 0,
    available_credits: 0,
    fetched_at: '2026-01-01T00:00:00Z',
    expires_at: '2026-01-01T00:01:00Z',
    stale: false,
    allowed_models: [],
    included_models: ['gpt'],
    included_usage: { has_capacity: true },
  };

  beforeEach(() => {
    ({ sent, bridge } = stubCloudService(({ path, method }) => {
      if (path === READINESS) return readiness({ model_catalog: [model] });
      if (path.startsWith('/managed-inference')) return credits;
      if (path === '/projects?local_view=true') return [];
      return { preferences: {}, is_persisted: method === 'PUT' };
    }));
    window.history.replaceState(null, '', '/');
  });

  afterEach(() => {
    cleanup();
    vi.unstubAllGlobals();
  });

  const open = (session = createSessionSnapshot()) => {
    bridge.answer(authChannels.bootstrapSession, () => session);
    return act(async () => {
      render(
        <AuthProvider>
          <AccountQueryClientProvider accountId="ada">
            <UserPreferencesScope>
              <ReadinessGate>
                <p>The application</p>
              </ReadinessGate>
            </UserPreferencesScope>
          </AccountQueryClientProvider>
        </AuthProvider>,
      );
    });
  };

  it('is shown immediately, and saves the default model and funding mode only once', async () => {
    await open();
    screen.getByText('The application');
    await vi.waitFor(() =>
      expect(sent.filter(({ method }) => method === 'PUT').map(({ body }) => body)).toEqual([
        { default_funding_mode: 'managed', default_model_selection: MODEL },
      ]),
    );
    expect(getDefaultsForIncludedCredits(readiness(), null)).toEqual({
      default_funding_mode: 'managed',
    });
  });

  it("waits for the account's preferences before it changes them", async () => {
    let tell = (_answer: unknown) => {};
    const told = new Promise((resolve) => {
      tell = resolve;
    });
    ({ sent, bridge } = stubCloudService(({ path, method }) => {
      if (path === READINESS) return subscribed;
      if (path === '/projects?local_view=true') return [];
      return method === 'GET' ? told : { preferences: {}, is_persisted: true };
    }));
    const puts = () => sent.filter(({ method }) => method === 'PUT').map(({ body }) => body);
    await open();
    await vi.waitFor(() => expect(sent.map(({ path }) => path)).toContain(READINESS));
    expect(puts()).toEqual([]);
    tell({ preferences: { default_coding_agent: 'claude' }, is_persisted: false });
    await vi.waitFor(() => expect(puts()).toEqual([{ default_coding_agent: 'codex' }]));
  });

  it('saves the default preferences as soon as the cloud service is available if the service was unavailable at startup', async () => {
    let isAway = true;
    ({ sent, bridge } = stubCloudService(({ path, method }) => {
      if (isAway) throw new TypeError('Failed to fetch');
      if (path === READINESS) return subscribed;
      if (path === '/projects?local_view=true') return [];
      return { preferences: { default_coding_agent: 'claude' }, is_persisted: method === 'PUT' };
    }));
    await open(createSessionSnapshot({ refreshStatus: 'transient' }));
    isAway = false;
    await act(async () => authSession.applyDesktopSessionSnapshot(createSessionSnapshot()));
    await vi.waitFor(() => expect(sent.map(({ method }) => method)).toContain('PUT'));
  });

  it('follows links from other programs, even if they arrived before the page was loaded', async () => {
    const taken = vi.fn((_link?: unknown) => null);
    bridge.answer(authChannels.consumePendingInviteLink, (token) => (token ? taken(token) : 'a/b'));
    bridge.answer(authChannels.consumePendingPromptLink, taken);
    await open();
    await vi.waitFor(() => expect(window.location.pathname).toBe('/invite/a%2Fb'));
    const link = { conversationId: 'c', promptId: 'p:1' };
    act(() => bridge.emit(authChannels.onPromptLink, link));
    expect(window.location.pathname + window.location.search).toBe('/chat/c?prompt=p%3A1');
    expect(taken).toHaveBeenLastCalledWith(link);
  });

  it("offers a retry if it runs in a browser and can't reach the cloud service", async () => {
    const answers = [createServiceResponse({ detail: 'x' }, 500), readiness()];
    stubCloudService(({ path }) =>
      path.endsWith('/readiness') ? answers.shift() : { preferences: {}, is_persisted: true },
    );
    vi.stubGlobal('DesktopBridge', undefined);
    await open();
    const retry = await screen.findByRole('button', { name: 'Retry' });
    await act(async () => retry.click());
    await screen.findByText('The application');
  });
});
