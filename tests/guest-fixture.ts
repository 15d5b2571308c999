/*
 * Builds the test program with the scripts for embedded pages, and runs a small web server that
 * the tests point those pages at. The server logs requests in an array that it shares with the
 * caller, so tests can check what was or wasn't requested, or clear the log.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname } from 'node:path';
import { buildTestProgram } from './test-program';

export const buildGuestProgram = () =>
  buildTestProgram({
    main: 'tests/guest-program/main.ts',
    pageScripts: {
      'guest-script': 'tests/guest-program/guest-script.ts',
      'page/window': 'app/shell/page/window.ts',
      'page/guest-element': 'app/shell/page/guest-element.ts',
      'page/guest': 'app/shell/page/guest.ts',
    },
  });

const TYPES: Partial<Record<string, string>> = {
  '.js': 'text/javascript',
  '.svg': 'image/svg+xml',
  '.pdf': 'application/pdf',
};

export interface Site {
  origin: string;
  requests: string[];
  close(): void;
}

/** Serves the given pages on localhost, and some special addresses such as "/locked", which requires a password. */
export async function serveSite(pages: Record<string, string>): Promise<Site> {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    const { url = '', method, headers } = request;
    // Logs "GET /blank", or "GET /blank yes" if the request has an X-Added header with the value
    // "yes".
    requests.push([method, url, headers['x-added']].filter(Boolean).join(' '));
    // Never responds, so that the page keeps loading.
    if (url === '/late') return;
    // Looks the page up on each request, so a test can add or delete pages while the server runs.
    const page = pages[url];
    // Applies to addresses without a page: "/" gives 204, "/locked" 401, "/call" a redirect, and
    // others 404.
    const missing = { '/': 204, '/locked': 401, '/call': 302 }[url] ?? 404;
    const type = TYPES[extname(url)] ?? 'text/html';
    response.writeHead(page === undefined ? missing : 200, {
      'Content-Type': `${type}; charset=utf-8`,
      ...(url === '/cookie' && { 'Set-Cookie': 'visits=1; Max-Age=10000' }),
      ...(url === '/locked' && { 'WWW-Authenticate': 'Basic realm="Shop"' }),
      ...(url === '/call' && { Location: 'tel:123' }),
      ...(url === '/file' && { 'Content-Disposition': 'attachment' }),
    });
    response.end(page);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    origin: `http://localhost:${port}`,
    requests,
    close: () => {
      // Stops accepting connections first, then ends the open ones, including requests for "/late"
      // that never get a response.
      server.close();
      server.closeAllConnections();
    },
  };
}
