/*
 * Drags the mouse across elements of the kit page and checks which texts can be selected. The
 * tests share one page, opened once, so the selection helper has to clear what an earlier drag has
 * left.
 */
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type SamplePage, serveKitPage } from './sample-page-browser';

let kit: SamplePage;
let page: Page;

beforeAll(async () => {
  kit = await serveKitPage();
  page = await kit.open({ reducedMotion: 'reduce' });
});
afterAll(() => kit.close());

/** Selects text by dragging the pointer over an element, and returns the selected text. */
async function drawOver(element: Locator): Promise<string> {
  await element.scrollIntoViewIfNeeded();
  const box = await element.boundingBox();
  if (!box) throw new Error('not on the page');
  // Without this, text from the previous drag could be returned for an element that can't be
  // selected.
  await page.evaluate('getSelection().removeAllRanges()');
  const middle = box.y + box.height / 2;
  // Starts and ends 1 px inside the element, so that neighboring text isn't selected.
  await page.mouse.move(box.x + 1, middle);
  await page.mouse.down();
  await page.mouse.move(box.x + box.width - 1, middle, { steps: 4 });
  await page.mouse.up();
  return page.evaluate('getSelection().toString()');
}

it('messages can be selected with the pointer, but not headings and controls', async () => {
  expect(await drawOver(page.locator('.error-banner__title').first())).not.toBe('');
  expect(await drawOver(page.locator('.empty-state__title').first())).toBe('');
  expect(await drawOver(page.getByRole('button', { name: 'bottom-start', exact: true }))).toBe('');
});
