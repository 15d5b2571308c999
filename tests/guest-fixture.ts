import { mkdtemp } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { build } from 'esbuild';

const root = join(import.meta.dirname, '..');
const source = (path: string) => join(root, path);

/** Built inside the repository, where the program finds its packages. */
export async function buildGuestProgram(): Promise<string> {
  const folder = await mkdtemp(join(root, 'dist', 'guest-program-'));
  const common = { bundle: true, outdir: folder, logLevel: 'warning' } as const;
  await Promise.all([
    build({
      ...common,
      entryPoints: { main: source('tests/guest-program/main.ts') },
      platform: 'node',
      format: 'esm',
      packages: 'external',
    }),
    build({
      ...common,
      entryPoints: {
        'guest-script': source('tests/guest-program/guest-script.ts'),
        'page/window': source('app/shell/page/window.ts'),
        'page/guest-element': source('app/shell/page/guest-element.ts'),
        'page/guest': source('app/shell/page/guest.ts'),
      },
      platform: 'browser',
      format: 'iife',
    }),
  ]);
  return folder;
}

export interface Site {
  origin: string;
  /** What was asked for, with the method and the header that tests look at. */
  requests: string[];
  close(): void;
}

/** A site on localhost with the given pages; "/cookie" sets one that lasts. */
export async function serveSite(pages: Record<string, string>): Promise<Site> {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    const { url = '', method, headers } = request;
    requests.push([method, url, headers['x-added']].filter(Boolean).join(' '));
    const page = pages[url];
    response.writeHead(page === undefined ? 404 : 200, {
      'Content-Type': 'text/html; charset=utf-8',
      ...(url === '/cookie' && { 'Set-Cookie': 'visits=1; Max-Age=10000' }),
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
      server.close();
      server.closeAllConnections();
    },
  };
}
