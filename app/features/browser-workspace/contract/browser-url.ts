import { getErrorMessage } from '../../../../base/common/message-of';
import { isLoopbackPreviewHost } from '../../../shared/loopback-url';

/** An error code, and a message for the user as a complete sentence. Both are empty strings if there is no error. */
export interface BrowserError {
  code: string;
  message: string;
}

export const emptyBrowserError = (): BrowserError => ({ code: '', message: '' });

/** Contains either a valid address or the error. For a blank tab, `url` is empty. */
export type BrowserUrlResult =
  { url: string; error?: undefined } | { url?: undefined; error: BrowserError };

export const isBlankBrowserUrl = (text: string): boolean => text.trim() === '';

const OPTIONAL_PATH = '(?:[/?#].*)?$';
const PORT_ONLY = new RegExp(`^\\d{2,5}${OPTIONAL_PATH}`);
const LOOPBACK = new RegExp(
  `^(?:(?:[a-z\\d-]+\\.)*localhost|127(?:\\.\\d{1,3}){3}|0\\.0\\.0\\.0|\\[::1\\])(?::\\d+)?${OPTIONAL_PATH}`,
  'i',
);
const HOST_WITH_PORT = new RegExp(
  `^(?:\\[[\\da-f:.]+\\]|[a-z\\d.-]+):\\d{1,5}${OPTIONAL_PATH}`,
  'i',
);
const SCHEME = /^[a-z][a-z\d+.-]*:/i;

/**
 * Adds the scheme and host that users leave out when they type an address. Hosts with a port are checked before
 * schemes, because "localhost:" looks like a scheme.
 */
export function normalizeBrowserUrl(text: string): string {
  const typed = text.trim();
  if (!typed) return '';
  if (PORT_ONLY.test(typed)) return `http://localhost:${typed}`;
  if (LOOPBACK.test(typed)) return `http://${typed}`;
  if (HOST_WITH_PORT.test(typed)) return `https://${typed}`;
  return SCHEME.test(typed) ? typed : `https://${typed}`;
}

const createErrorResult = (code: string, message: string): BrowserUrlResult => ({
  error: { code, message },
});

function parseWebUrl(text: string): URL | BrowserUrlResult {
  let url: URL;
  try {
    url = new URL(text);
  } catch (error) {
    return createErrorResult('invalid_url', getErrorMessage(error) || 'Invalid URL');
  }
  return url.protocol === 'http:' || url.protocol === 'https:'
    ? url
    : createErrorResult('unsupported_scheme', 'Only http and https URLs are supported.');
}

/** Completes and validates an address that a tab should open. */
export function normalizeAndValidateBrowserUrl(text: string): BrowserUrlResult {
  const address = normalizeBrowserUrl(text);
  if (!address) return { url: '' };
  const parsed = parseWebUrl(address);
  return parsed instanceof URL ? { url: parsed.href } : parsed;
}

/** Validates the address of a development server. Unlike other addresses, it must include its scheme. */
export function normalizeAndValidateLoopbackUrl(text: string): BrowserUrlResult {
  const address = text.trim();
  if (!address) return createErrorResult('invalid_url', 'URL is required.');
  const parsed = parseWebUrl(address);
  if (!(parsed instanceof URL)) return parsed;
  if (isLoopbackPreviewHost(parsed.hostname)) return { url: parsed.href };
  return createErrorResult(
    'non_loopback_host',
    'URL must resolve to a loopback host (localhost, *.localhost, 127.0.0.0/8, or ::1).',
  );
}
