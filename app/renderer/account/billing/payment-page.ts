import { openInBrowser } from '../../services/platform/main-process';

/** Only a page of the payment provider is opened, whatever address the service names. */
export function isPaymentPage(url: string, host: string | null): boolean {
  if (!host || !URL.canParse(url)) return false;
  const address = new URL(url);
  return address.protocol === 'https:' && address.host === host;
}

/** Lets the user pay in their browser. */
export async function openPaymentPage(url: string, host: string | null): Promise<void> {
  if (!isPaymentPage(url, host)) throw new Error('Invalid billing link.');
  await openInBrowser(url);
}
