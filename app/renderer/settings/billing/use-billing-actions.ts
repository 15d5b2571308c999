/*
 * Runs the actions of the billing section and keeps their shared state: one error text, one flag
 * for opening a page and one for saving the credit preference. Every action goes through `act`,
 * which sets the flag, clears the old error and turns a failure into a message. Payment actions
 * first ask the service for a page, then open it only if its address suits the expected host.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import {
  type BillingSummary,
  billingApi,
  type HostedPage,
} from '../../account/billing/billing-api';
import { openPaymentPage } from '../../account/billing/payment-page';
import { useUserPreferences } from '../../account/preferences/user-preferences';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { windowSettings } from '../../services/session/window-settings';
import { getTopUpCheckoutArguments } from './top-up';

/** The reason why all payment buttons are disabled while a page is being opened. */
export const PAGE_OPENING = 'A payment page is about to open';

/** Returns a function that tells whether the component is still mounted. */
function useIsMounted(): () => boolean {
  const isMounted = useRef(false);
  useEffect(() => {
    // Set in the effect rather than as the initial value, so that it becomes true again if React
    // runs the cleanup and then the effect once more, as Strict Mode does in development.
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  return useCallback(() => isMounted.current, []);
}

/** Returns the actions of the billing section, and why the last one failed. */
export function useBillingActions(summary: BillingSummary | undefined, refreshCredits: () => void) {
  const { savePreferences } = useUserPreferences();
  const isMounted = useIsMounted();
  const [error, setError] = useState<string | null>(null);
  const [opening, setOpening] = useState(false);
  const [savingWallet, setSavingWallet] = useState(false);

  // The promise it returns doesn't reject because of a failed action, which is why callers can
  // drop it with `void`. It doesn't stop a second call while the first is running; the interface
  // does that by disabling its controls.
  async function act(
    setBusy: (isBusy: boolean) => void,
    action: () => Promise<void>,
    fallback: string,
  ): Promise<void> {
    setBusy(true);
    setError(null);
    try {
      await action();
    } catch (failure) {
      if (isMounted()) setError(getFailureMessage(failure, fallback));
    }
    if (isMounted()) setBusy(false);
  }

  const openHostedBillingPage = (request: () => Promise<HostedPage>, host: string | null) =>
    act(
      setOpening,
      async () => {
        const { url } = await request();
        // The user may leave the section while the request is running. Without this check, a
        // payment page would then open unexpectedly.
        if (isMounted()) await openPaymentPage(url, host);
      },
      'Could not open billing.',
    );
  const { checkoutHost, billingPortalHost } = windowSettings;

  return {
    error,
    opening,
    savingWallet,
    forgetError: () => setError(null),
    // The amount is checked inside the request function, so an invalid one shows up as `error`
    // like any other failure. Without a summary there are no terms, and the check always throws.
    addFunds: (amount: string) =>
      void openHostedBillingPage(
        async () =>
          billingApi.checkout(...getTopUpCheckoutArguments(amount, summary ?? { enabled: false })),
        checkoutHost,
      ),
    purchase: (lookupKey: string) =>
      void openHostedBillingPage(() => billingApi.subscribe(lookupKey), checkoutHost),
    managePayments: () => void openHostedBillingPage(billingApi.portal, billingPortalHost),
    spendCredits: (wallet_enabled: boolean) =>
      void act(
        setSavingWallet,
        async () => {
          // The credits are refreshed only after the choice is saved, since an earlier refresh
          // could still return the old state. If saving fails, there is no refresh.
          await savePreferences({ wallet_enabled });
          refreshCredits();
        },
        'Could not save credit preference.',
      ),
  };
}
