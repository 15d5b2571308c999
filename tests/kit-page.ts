import { execFile } from 'node:child_process';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { preview } from 'vite';
import { removeFolder } from '../base/node/remove-folder-fixture';
import { openBrowser } from './browser';
import { PATIENCE_MS } from './patience';

const vite = join(import.meta.dirname, '../node_modules/vite/bin/vite.js');
const renderer = join(import.meta.dirname, '../app/renderer');

export type KitPage = {
  address: string;
  browser: Browser;
  /**
   * A fresh page with all of its chapters drawn, so that nothing moves while it scrolls. Of a page
   * that has parts, one alone is there much sooner.
   */
  open: (options?: BrowserContextOptions, part?: string) => Promise<Page>;
  close: () => Promise<void>;
};

/** The page that shows the kit. */
export const serveKitPage = () => servePage('kit', 'Interface kit');
/** The page that shows what a transcript is made of. */
export const serveTranscriptPage = () => servePage('transcript', 'Transcript');
/** The page that shows the composer in its states. */
export const serveComposerPage = () => servePage('composer', 'Composer');
/** The page that shows the changes of a checkout. */
export const serveChangesPage = () => servePage('changes', 'Changes');
/** The page on which a long transcript is scrolled. */
export const serveScrollingPage = () => servePage('transcript/scrolling', 'Scrolling');

/** Builds a page, serves it and opens it in a real browser. */
async function servePage(folder: string, title: string): Promise<KitPage> {
  const configFile = join(renderer, folder, 'page/vite.config.ts');
  const outDir = await mkdtemp(join(tmpdir(), 'vostrel-kit-'));
  // A process of its own: the environment of a test run would build the slow development version.
  // Builds beside it don't matter: each has a folder of its own.
  await promisify(execFile)(
    process.execPath,
    [vite, 'build', '--config', configFile, '--outDir', outDir, '--bypass-lock'],
    { env: { ...process.env, NODE_ENV: 'production' } },
  );
  const server = await preview({
    configFile,
    build: { outDir },
    preview: { host: '127.0.0.1', port: 0 },
  });
  const socket = server.httpServer.address();
  const port = socket && typeof socket === 'object' ? socket.port : 0;
  const address = `http://127.0.0.1:${port}/`;
  const browser = await openBrowser();
  return {
    address,
    browser,
    async open(options, part = '') {
      const context = await browser.newContext({
        viewport: { width: 1200, height: 800 },
        ...options,
      });
      context.setDefaultTimeout(PATIENCE_MS);
      const page = await context.newPage();
      await page.goto(`${address}#${part}`);
      await page.getByRole('heading', { name: title, exact: true }).waitFor();
      await page.addStyleTag({ content: 'article { content-visibility: visible !important }' });
      return page;
    },
    async close() {
      await browser.close();
      await server.close();
      await removeFolder(outDir);
    },
  };
}
