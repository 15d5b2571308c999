/** The reason why a page couldn't be loaded. Unknown values are empty texts. */
export interface BrowserLoadError {
  code: string;
  message: string;
  url: string;
}

interface ErrorWords {
  title: string;
  description: string;
  /** Whether the system browser may be able to open the page. */
  opensOutside?: boolean;
}

/** Pages on these hosts count as previews of the project's own app. */
const LOCAL_PREVIEW_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

const hostOf = (url: string): string => (URL.canParse(url) ? new URL(url).hostname : '');

export const isLocalPreview = (url: string): boolean => LOCAL_PREVIEW_HOSTS.includes(hostOf(url));

const PREVIEW_NOT_RESPONDING: ErrorWords = {
  title: 'Preview server isn’t responding',
  description:
    'Your project files are safe, but its preview server stopped or has not started yet. Try again, or ask the agent to diagnose it.',
};
const OFFLINE: ErrorWords = {
  title: 'You’re offline',
  description: 'Check your internet connection, then try loading the page again.',
};
const PASSWORD_REQUIRED: ErrorWords = {
  title: 'This page asks for a password',
  description:
    'The built-in browser doesn’t support this kind of sign-in. Open the page in the system browser.',
  opensOutside: true,
};
const UNTRUSTED_CERTIFICATE: ErrorWords = {
  title: 'This page’s certificate is not trusted',
  description:
    'Dev servers often use a self-signed certificate. If you trust this site, open the page in the system browser.',
  opensOutside: true,
};
const SERVER_ERROR: ErrorWords = {
  title: 'The server returned an error',
  description: 'The server’s response contains no details. Check the server’s log.',
};
const UNKNOWN_ERROR: ErrorWords = {
  title: 'Page couldn’t be loaded',
  description: 'Check the address or your connection, then try again.',
};
const describeRefusedConnection = (host: string): ErrorWords => ({
  title: 'Connection refused',
  description: `The site${host && ` at ${host}`} refused the connection. Check that it’s available, then try again.`,
});
const describeUnknownHost = (host: string): ErrorWords => ({
  title: 'Site can’t be reached',
  description: `We couldn’t find ${host || 'this address'}. Check the address or your connection, then try again.`,
});

function getErrorTexts({ code, message, url }: BrowserLoadError): ErrorWords {
  const error = `${code} ${message}`.toUpperCase();
  if (error.includes('ERR_CONNECTION_REFUSED')) {
    return isLocalPreview(url) ? PREVIEW_NOT_RESPONDING : describeRefusedConnection(hostOf(url));
  }
  if (error.includes('ERR_NAME_NOT_RESOLVED')) return describeUnknownHost(hostOf(url));
  if (error.includes('ERR_INVALID_AUTH_CREDENTIALS')) return PASSWORD_REQUIRED;
  if (error.includes('ERR_CERT_')) return UNTRUSTED_CERTIFICATE;
  if (error.includes('ERR_HTTP_RESPONSE_CODE_FAILURE')) return SERVER_ERROR;
  return error.includes('ERR_INTERNET_DISCONNECTED') ? OFFLINE : UNKNOWN_ERROR;
}

export const describeBrowserLoadError = (error: BrowserLoadError) => ({
  ...getErrorTexts(error),
  /** Technical details from the browser: its error message or error code. */
  diagnostic: error.message.trim() || error.code.trim() || null,
});

/**
 * Returns a prompt that asks an agent to repair the preview. Contains only the origin of the URL: the prompt is sent in
 * the user's name, and the rest of the URL could come from anyone.
 */
export const createPreviewRepairPrompt = ({ code, message, url }: BrowserLoadError): string =>
  `The local project preview at ${URL.canParse(url) ? new URL(url).origin : 'the configured address'} is not responding. Diagnose the preview server, fix it if safe, and verify the page loads. Observed error: ${message || code || 'connection failed'}.`;
