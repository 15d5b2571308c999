/*
 * Tests the billing actions through the rendered hook, with a stubbed cloud service and a stubbed
 * channel for opening external addresses. `openBilling` records both the requests sent and the
 * addresses opened, so a test can tell whether an action stopped before the request, after the
 * answer, or not at all.
 */
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { applicationChannels } from '../../../shared/channels/application';
import { UserPreferencesContext } from '../../account/preferences/user-preferences';
import { stubCloudService } from '../../services/cloud/service-fixture';
import { useBillingActions } from './use-billing-actions';

// Replaces only the window settings and keeps the module's other exports. Payment pages may come
// from one known host, while the billing portal has no host configured.
vi.mock('../../services/session/window-settings', async (load) => ({
  ...(await load<object>()),
  windowSettings: { checkoutHost: 'pay.example.com', billingPortalHost: null },
}));

const SUMMARY = {
  enabled: true,
  minimum_top_up_cents: 500,
  maximum_top_up_cents: 50_000,
  top_up_pricing_version: 'v1',
};
/**
 * Saving always fails here, which only the last test relies on.
 */
const preferences = { savePreferences: () => Promise.reject(new Error('Not now.')) } as never;
const wrapper = ({ children }: { children: ReactNode }) => (
  <UserPreferencesContext value={preferences}>{children}</UserPreferencesContext>
);

function openBilling(url = 'https://pay.example.com/c/1') {
  const opened: string[] = [];
  const { bridge, sent, lines } = stubCloudService(() => ({ url }));
  bridge.answer(applicationChannels.openExternal, (address) => {
    opened.push(address);
    return { success: true as const };
  });
  const { result, unmount } = renderHook(() => useBillingActions(SUMMARY, () => {}), { wrapper });
  // Starting an action sets `opening` within the `act` call, so waiting for false means waiting
  // for that action to end.
  const settled = () => waitFor(() => expect(result.current.opening).toBe(false));
  return { opened, sent, lines, result, unmount, settled };
}

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('adding funds to the account opens the payment page only if the amount is valid', async () => {
  const { opened, sent, result, settled } = openBilling();
  // 499 cents is just below the minimum of 500, so the error has to come before any request is
  // sent.
  act(() => result.current.addFunds('4.99'));
  await settled();
  expect(result.current.error).toMatch(/^Enter an amount between \$5\.00 and \$500\.00/);
  expect(sent).toEqual([]);
  act(() => result.current.addFunds('25.50'));
  await settled();
  expect(sent.map(({ body }) => body)).toEqual([
    { purpose: 'wallet_top_up', pricing_version: 'v1', payment_cents: 2550 },
  ]);
  expect(opened).toEqual(['https://pay.example.com/c/1']);
  expect(result.current.error).toBeNull();
});

// The first address has the right host but no encryption. The second merely begins with the
// allowed host name, so a check by prefix would accept it.
it.each(['http://pay.example.com/c', 'https://pay.example.com.evil.example/c'])(
  'the billing settings refuse to open a payment page at the untrusted address %s',
  async (url) => {
    const { opened, lines, result, settled } = openBilling(url);
    act(() => result.current.purchase('pro'));
    await settled();
    expect(result.current.error).toBe('Invalid billing link.');
    // Each action clears the previous error when it starts, so the same message afterwards comes
    // from this second attempt.
    act(() => result.current.managePayments());
    await settled();
    expect(result.current.error).toBe('Invalid billing link.');
    // Both requests were made, so it is the returned address that was refused, not the action
    // itself.
    expect(lines()).toEqual(['POST /billing/subscribe', 'POST /billing/portal']);
    expect(opened).toEqual([]);
  },
);

it('opens no payment page after the user has left the section', async () => {
  const { opened, sent, result, unmount } = openBilling();
  act(() => result.current.purchase('pro'));
  unmount();
  // The request still goes out after unmounting. The short wait below gives its answer time to
  // arrive, so that an address opened by mistake would be noticed.
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(opened).toEqual([]);
});

it('shows why the choice to use credits could not be saved', async () => {
  const { result } = openBilling();
  // The message of the failure itself is expected, not the general fallback text, and the switch
  // must be usable again.
  await act(async () => result.current.spendCredits(true));
  expect(result.current).toMatchObject({ error: 'Not now.', savingWallet: false });
});
