import { windowSettings } from '../../services/session/window-settings';
import { billingApi } from './billing-api';
import { openPaymentPage } from './payment-page';

/** Lets the user pay for a plan. */
export async function openPlanCheckout(lookupKey: string): Promise<void> {
  const { url } = await billingApi.subscribe(lookupKey);
  await openPaymentPage(url, windowSettings.checkoutHost);
}
