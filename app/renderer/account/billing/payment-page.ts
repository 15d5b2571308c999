import { openInBrowser } from '../../services/platform/main-process';

/** Returns whether a URL belongs to the payment provider. Other URLs from the cloud service aren't opened. */
export function isPaymentPage(url: string, paymentHost: string | null): boolean {
  if (!paymentHost || !URL.canParse(url)) return false;
  const address = new URL(url);
  return address.protocol === 'https:' && address.host === paymentHost;
}

/** Opens a page of the payment provider in the user's browser. */
export async function openPaymentPage(url: string, paymentHost: string | null): Promise<void> {
  if (!isPaymentPage(url, paymentHost)) throw new Error('Invalid billing link.');
  await openInBrowser(url);
}
