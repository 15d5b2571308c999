/*
 * Checks the wording chosen for failed page loads. A row gives a code, a message and an address,
 * then the expected heading and a fragment that the description must contain.
 */
import { expect, it } from 'vitest';
import { describeBrowserLoadError } from './describe-load-error';

// The lowercase row matches because code and message are joined and uppercased before the search.
it.each([
  ['', 'ERR_CONNECTION_REFUSED', 'http://localhost:5173/', 'Preview server isn’t responding', ''],
  ['', 'ERR_CONNECTION_REFUSED', 'http://[::1]:5173/', 'Preview server isn’t responding', ''],
  ['', 'err_connection_refused', 'https://a.example/', 'Connection refused', 'at a.example'],
  ['ERR_CONNECTION_REFUSED', '', '', 'Connection refused', 'The site refused'],
  [
    '-105',
    'ERR_NAME_NOT_RESOLVED',
    'https://a.example/',
    'Site can’t be reached',
    'find a.example',
  ],
  ['', 'ERR_NAME_NOT_RESOLVED', 'no address', 'Site can’t be reached', 'find this address'],
  ['', 'ERR_INTERNET_DISCONNECTED', 'https://a.example/', 'You’re offline', ''],
  [
    '',
    'ERR_CERT_AUTHORITY_INVALID',
    '',
    'This page’s certificate is not trusted',
    'system browser',
  ],
  ['', 'ERR_HTTP_RESPONSE_CODE_FAILURE', '', 'The server returned an error', 'the server’s log'],
  ['-7', '', 'https://a.example/', 'Page couldn’t be loaded', ''],
])(
  'the error page for the code "%s", the message "%s" and the address "%s" has the heading "%s"',
  (code, message, url, title, part) => {
    const told = describeBrowserLoadError({ code, message, url });
    // The message takes precedence as the diagnostic: the "-105" row expects
    // ERR_NAME_NOT_RESOLVED, while the "-7" row has no message and so expects "-7".
    expect(told).toMatchObject({ title, diagnostic: message || code });
    expect(told.description).toContain(part);
  },
);
