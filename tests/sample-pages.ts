import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { type PreviewServer, preview } from 'vite';
import type { TestProject } from 'vitest/node';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';

declare module 'vitest' {
  interface ProvidedContext {
    samplePages: string;
  }
}

const vite = join(import.meta.dirname, '../node_modules/vite/bin/vite.js');
const renderer = join(import.meta.dirname, '../app/renderer');

async function buildPage(name: string, outDir: string): Promise<PreviewServer> {
  const configFile = join(renderer, name, 'page/vite.config.ts');
  // Builds in a separate process, because a build that inherits the test run's environment produces the slow
  // development version. Each build has its own folder, so several can run at once.
  await promisify(execFile)(
    process.execPath,
    [vite, 'build', '--config', configFile, '--outDir', outDir, '--bypass-lock'],
    { env: { ...process.env, NODE_ENV: 'production' } },
  );
  return preview({ configFile, build: { outDir }, preview: { host: '127.0.0.1', port: 0 } });
}

const addressOf = (server: PreviewServer['httpServer']) =>
  `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

/** Builds each sample page when a test requests it for the first time, and serves it until all tests have ended. */
export default async function serveSamplePages(project: TestProject) {
  const folder = await mkdtemp(join(tmpdir(), 'sample-pages-'));
  const pages = new Map<string, Promise<PreviewServer>>();
  const pageOf = (name: string) => {
    const page = pages.get(name) ?? buildPage(name, join(folder, name.replaceAll('/', '-')));
    pages.set(name, page);
    return page;
  };
  const server = createServer((request, response) => {
    pageOf(String(request.url).slice(1)).then(
      ({ httpServer }) => response.end(addressOf(httpServer)),
      (error) => response.writeHead(500).end(String(error)),
    );
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  project.provide('samplePages', addressOf(server));
  return async () => {
    server.close();
    for (const page of await Promise.allSettled(pages.values())) {
      if (page.status === 'fulfilled') await page.value.close();
    }
    await removeFolderWithRetries(folder);
  };
}
