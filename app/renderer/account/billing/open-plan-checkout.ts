import { platformService } from '../../services/platform/platform-service';
import { windowSettings } from '../../services/session/window-settings';
import { billingApi } from './billing-api';

/** Only a page of the payment provider is opened, whatever address the service names. */
export function isCheckoutUrl(url: string, checkoutHost: string | null): boolean {
  if (!checkoutHost || !URL.canParse(url)) return false;
  const { protocol, host } = new URL(url);
  return protocol === 'https:' && host === checkoutHost;
}

/** Lets the user pay for a plan in their browser. */
export async function openPlanCheckout(lookupKey: string): Promise<void> {
  const { url } = await billingApi.subscribe(lookupKey);
  if (!isCheckoutUrl(url, windowSettings.checkoutHost)) throw new Error('Invalid billing link.');
  platformService.openExternal(url);
}
