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

/** The address that the words in the address bar mean: that of a page, or of a search for them. */
export function normalizeAddressInput(text: string): string {
  const typed = text.trim();
  if (!typed) return '';
  if (/\s/.test(typed) && !ANY_SCHEME.test(typed)) return searchFor(typed);
  // A host with a port looks like a scheme: it comes first.
  if (isHost(typed)) return normalizeBrowserUrl(typed);
  return KNOWN_SCHEME.test(typed) || ANY_SCHEME.test(typed) ? typed : searchFor(typed);
}
