/** Why a page could not be loaded; texts are empty when they are not known. */
export interface BrowserLoadError {
  code: string;
  message: string;
  url: string;
}

interface ErrorWords {
  title: string;
  description: string;
  /** The user's own browser can show the page. */
  opensOutside?: boolean;
}

/** What answers there belongs to the project. */
const LOCAL_PREVIEW_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

const hostOf = (url: string): string => (URL.canParse(url) ? new URL(url).hostname : '');

export const isLocalPreview = (url: string): boolean => LOCAL_PREVIEW_HOSTS.includes(hostOf(url));

const SERVER_AWAY: ErrorWords = {
  title: 'Preview server isn’t responding',
  description:
    'Your project files are safe, but its preview server stopped or has not started yet. Try again, or ask the agent to diagnose it.',
};
const OFFLINE: ErrorWords = {
  title: 'You’re offline',
  description: 'Check your internet connection, then try loading the page again.',
};
const LOCKED: ErrorWords = {
  title: 'This page asks for a password',
  description:
    'Its server wants a user name and a password from the browser, and pages here can’t give them. Open it in the system browser.',
  opensOutside: true,
};
const UNTRUSTED: ErrorWords = {
  title: 'This page’s certificate is not trusted',
  description:
    'It may be one that its server made itself, as dev servers do. The system browser lets you open the page all the same.',
  opensOutside: true,
};
const FAULTY: ErrorWords = {
  title: 'The server answered with an error',
  description: 'It sent no page along. Its log may say why.',
};
const UNKNOWN: ErrorWords = {
  title: 'Page couldn’t be loaded',
  description: 'Check the address or your connection, then try again.',
};
const refused = (host: string): ErrorWords => ({
  title: 'Connection refused',
  description: `The site${host && ` at ${host}`} refused the connection. Check that it’s available, then try again.`,
});
const notFound = (host: string): ErrorWords => ({
  title: 'Site can’t be reached',
  description: `We couldn’t find ${host || 'this address'}. Check the address or your connection, then try again.`,
});

function wordsFor({ code, message, url }: BrowserLoadError): ErrorWords {
  const error = `${code} ${message}`.toUpperCase();
  if (error.includes('ERR_CONNECTION_REFUSED')) {
    return isLocalPreview(url) ? SERVER_AWAY : refused(hostOf(url));
  }
  if (error.includes('ERR_NAME_NOT_RESOLVED')) return notFound(hostOf(url));
  if (error.includes('ERR_INVALID_AUTH_CREDENTIALS')) return LOCKED;
  if (error.includes('ERR_CERT_')) return UNTRUSTED;
  if (error.includes('ERR_HTTP_RESPONSE_CODE_FAILURE')) return FAULTY;
  return error.includes('ERR_INTERNET_DISCONNECTED') ? OFFLINE : UNKNOWN;
}

export const describeBrowserLoadError = (error: BrowserLoadError) => ({
  ...wordsFor(error),
  /** In the browser's own words. */
  diagnostic: error.message.trim() || error.code.trim() || null,
});

/**
 * What an agent is asked when the project's own page does not load. The user sends it as his own words,
 * and what stands behind the server's name may be anybody's.
 */
export const previewRepairPrompt = ({ code, message, url }: BrowserLoadError): string =>
  `The local project preview at ${URL.canParse(url) ? new URL(url).origin : 'the configured address'} is not responding. Diagnose the preview server, fix it if safe, and verify the page loads. Observed error: ${message || code || 'connection failed'}.`;
