import { windowSettings } from '../../services/session/window-settings';
import { billingApi } from './billing-api';
import { openPaymentPage } from './payment-page';

/** Opens the page on which the user can pay for a plan. */
export async function openPlanCheckout(lookupKey: string): Promise<void> {
  const { url } = await billingApi.subscribe(lookupKey);
  await openPaymentPage(url, windowSettings.checkoutHost);
}
