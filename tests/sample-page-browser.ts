import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { inject } from 'vitest';
import { openBrowser } from './browser';
import { STEP_TIMEOUT_MS } from './step-timeout';

export type SamplePage = {
  address: string;
  browser: Browser;
  /**
   * Opens the page with all sections rendered, so that nothing moves during scrolling. With `part`, it renders only
   * that section, which is much faster.
   */
  open: (options?: BrowserContextOptions, part?: string) => Promise<Page>;
  close: () => Promise<void>;
};

/** Serves the page that shows the UI components. */
export const serveKitPage = () => servePage('kit', 'Interface kit');
/** Serves the page that shows the UI components of a transcript. */
export const serveTranscriptPage = () => servePage('transcript', 'Transcript');
/** Serves the page that shows the states of the composer. */
export const serveComposerPage = () => servePage('composer', 'Composer');
/** Serves the page that shows the changes of a checkout. */
export const serveChangesPage = () => servePage('changes', 'Changes');
/** Serves the page for scrolling a long transcript. */
export const serveScrollingPage = () => servePage('transcript/scrolling', 'Scrolling');

/** Builds a sample page and opens a browser for it. */
async function servePage(folder: string, title: string): Promise<SamplePage> {
  const answer = await fetch(inject('samplePages') + folder);
  const address = await answer.text();
  if (!answer.ok) throw new Error(`The page could not be built: ${address}`);
  const browser = await openBrowser();
  return {
    address,
    browser,
    async open(options, part = '') {
      const context = await browser.newContext({
        viewport: { width: 1200, height: 800 },
        ...options,
      });
      context.setDefaultTimeout(STEP_TIMEOUT_MS);
      const page = await context.newPage();
      await page.goto(`${address}#${part}`);
      await page.getByRole('heading', { name: title, exact: true }).waitFor();
      await page.addStyleTag({ content: 'article { content-visibility: visible !important }' });
      return page;
    },
    async close() {
      await browser.close();
    },
  };
}
