import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { inject } from 'vitest';
import { openBrowser } from './browser';
import { STEP_TIMEOUT_MS } from './step-timeout';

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

/** Opens a page in a real browser. */
async function servePage(folder: string, title: string): Promise<KitPage> {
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
