import { normalizeBrowserUrl } from '../../../features/browser-workspace/contract/browser-url';

const ANY_SCHEME = /^[a-z][a-z\d+.-]*:\/\//i;
const KNOWN_SCHEME =
  /^(?:https?|file|data|mailto|ftps?|wss?|about|blob|chrome|chrome-extension|view-source|tel|sms|javascript):/i;
const HOST_WITH_PORT = /^[^/?#]+:\d+(?:[/?#]|$)/;

const searchFor = (words: string): string =>
  `https://www.google.com/search?q=${encodeURIComponent(words)}`;

function isHost(text: string): boolean {
  const address = `https://${text}`;
  if (!URL.canParse(address)) return false;
  const { hostname, username, password } = new URL(address);
  if (username || password) return false;
  return hostname === 'localhost' || /[.:]/.test(hostname) || HOST_WITH_PORT.test(text);
}

/**
 * Returns the address to open for a text from the address field: the address of a page, or of a web search for the
 * text.
 */
export function normalizeAddressInput(text: string): string {
  const typed = text.trim();
  if (!typed) return '';
  if (/\s/.test(typed) && !ANY_SCHEME.test(typed)) return searchFor(typed);
  // Checks for a host first, because "localhost:3000" looks like an address with the scheme "localhost".
  if (isHost(typed)) return normalizeBrowserUrl(typed);
  return KNOWN_SCHEME.test(typed) || ANY_SCHEME.test(typed) ? typed : searchFor(typed);
}
