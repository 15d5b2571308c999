import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { type KitPage, serveKitPage } from './kit-page';

let kit: KitPage;
let page: Page;

beforeAll(async () => {
  kit = await serveKitPage();
});
beforeEach(async () => {
  page = await kit.open();
});
afterEach(() => page.context().close());
afterAll(() => kit.close());

const button = (name: string) => page.getByRole('button', { name, exact: true });

it('plays an icon while the pointer is on its control, never where motion is unwanted', async () => {
  const copy = button('Copy');
  const moving = () =>
    copy.evaluate((element) => element.getAnimations({ subtree: true }).length > 0);
  await copy.scrollIntoViewIfNeeded();
  const box = await copy.boundingBox();
  if (!box) throw new Error('The button is gone');

  // On the text, not on the icon.
  await page.mouse.move(box.x + box.width - 8, box.y + 10);
  expect(await moving()).toBe(true);
  await page.mouse.move(0, 0);
  await expect.poll(moving).toBe(false);

  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.mouse.move(box.x + box.width - 8, box.y + 10);
  expect(await moving()).toBe(false);
});

it('stops everything that moves by itself where motion is unwanted', async () => {
  const endless = () =>
    page.evaluate<number>(
      'document.getAnimations().filter((a) => a.effect.getTiming().iterations === Infinity).length',
    );
  await page.getByRole('heading', { name: 'Loading', exact: true }).scrollIntoViewIfNeeded();
  await expect.poll(endless).toBeGreaterThan(0);
  await page.emulateMedia({ reducedMotion: 'reduce' });
  expect(await endless()).toBe(0);
});

it('removes a closed modal at once where less motion is asked for', async () => {
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await button('Delete chat…').click();
  await page.getByRole('dialog').waitFor();
  // Looked at in the very task that handles the key.
  const left = await page.evaluate<number>(`
    document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    new Promise((resolve) => {
      queueMicrotask(() => queueMicrotask(() => resolve(document.querySelectorAll('.app-modal').length)));
    })`);
  expect(left).toBe(0);
});
