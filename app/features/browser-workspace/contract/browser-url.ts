import { messageOf } from '../../../../base/common/message-of';
import { isLoopbackPreviewHost } from '../../../shared/loopback-url';

/** `message` is a whole sentence; both are empty when there is no error. */
export interface BrowserError {
  code: string;
  message: string;
}

export const emptyBrowserError = (): BrowserError => ({ code: '', message: '' });

/** An empty address stands for a blank tab. */
export type BrowserUrlResult =
  { url: string; error?: undefined } | { url?: undefined; error: BrowserError };

export const isBlankBrowserUrl = (text: string): boolean => text.trim() === '';

const TAIL = '(?:[/?#].*)?$';
const PORT_ALONE = new RegExp(`^\\d{2,5}${TAIL}`);
const LOOPBACK = new RegExp(
  `^(?:(?:[a-z\\d-]+\\.)*localhost|127(?:\\.\\d{1,3}){3}|0\\.0\\.0\\.0|\\[::1\\])(?::\\d+)?${TAIL}`,
  'i',
);
const HOST_WITH_PORT = new RegExp(`^(?:\\[[\\da-f:.]+\\]|[a-z\\d.-]+):\\d{1,5}${TAIL}`, 'i');
const SCHEME = /^[a-z][a-z\d+.-]*:/i;

/** Completes an address as people type it. A host with a port looks like a scheme: it comes first. */
export function normalizeBrowserUrl(text: string): string {
  const typed = text.trim();
  if (!typed) return '';
  if (PORT_ALONE.test(typed)) return `http://localhost:${typed}`;
  if (LOOPBACK.test(typed)) return `http://${typed}`;
  if (HOST_WITH_PORT.test(typed)) return `https://${typed}`;
  return SCHEME.test(typed) ? typed : `https://${typed}`;
}

const refused = (code: string, message: string): BrowserUrlResult => ({ error: { code, message } });

function parseWebUrl(text: string): URL | BrowserUrlResult {
  let url: URL;
  try {
    url = new URL(text);
  } catch (error) {
    return refused('invalid_url', messageOf(error) || 'Invalid URL');
  }
  return url.protocol === 'http:' || url.protocol === 'https:'
    ? url
    : refused('unsupported_scheme', 'Only http and https URLs are supported.');
}

/** For every address that a tab is asked to open. */
export function normalizeAndValidateBrowserUrl(text: string): BrowserUrlResult {
  const address = normalizeBrowserUrl(text);
  if (!address) return { url: '' };
  const parsed = parseWebUrl(address);
  return parsed instanceof URL ? { url: parsed.href } : parsed;
}

/** For addresses of dev servers, which must have their scheme. */
export function normalizeAndValidateLoopbackUrl(text: string): BrowserUrlResult {
  const address = text.trim();
  if (!address) return refused('invalid_url', 'URL is required.');
  const parsed = parseWebUrl(address);
  if (!(parsed instanceof URL)) return parsed;
  if (isLoopbackPreviewHost(parsed.hostname)) return { url: parsed.href };
  return refused(
    'non_loopback_host',
    'URL must resolve to a loopback host (localhost, *.localhost, 127.0.0.0/8, or ::1).',
  );
}
