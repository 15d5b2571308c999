import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { type SamplePage, serveKitPage } from './sample-page-browser';

let kit: SamplePage;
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

it('an icon is animated while the pointer is on its control, unless the user prefers reduced motion', async () => {
  const copy = button('Copy');
  const moving = () =>
    copy.locator('svg').evaluate((icon) => icon.getAnimations({ subtree: true }).length > 0);
  // Hovers over the button's edge: the icon must be animated even if the pointer isn't over the icon itself.
  const edge = { position: { x: 3, y: 16 } };
  // Slows the animation down, so that it can be observed on a busy computer.
  const clock = await page.context().newCDPSession(page);
  await clock.send('Animation.enable');
  await clock.send('Animation.setPlaybackRate', { playbackRate: 0.02 });

  await copy.hover(edge);
  await expect.poll(moving).toBe(true);
  await clock.send('Animation.setPlaybackRate', { playbackRate: 1 });
  await page.mouse.move(0, 0);
  await expect.poll(moving).toBe(false);

  await clock.send('Animation.setPlaybackRate', { playbackRate: 0.02 });
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await copy.hover(edge);
  expect(await moving()).toBe(false);
});

it('endless animations stop if the user prefers reduced motion', async () => {
  const chapter = page.locator('#loading');
  const moving = () => chapter.evaluate((e) => e.getAnimations({ subtree: true }).length);
  await chapter.getByRole('heading', { name: 'PanelSkeleton' }).scrollIntoViewIfNeeded();
  await expect.poll(moving).toBeGreaterThan(0);
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await expect.poll(moving).toBe(0);
});

it('menus and dialogs play a closing animation before they are removed', async () => {
  const leaving = page.locator('[data-state="closed"]:is([role=menu], [role=dialog])');
  // Counts the closing animations with a script that runs in the page, because on a busy computer they may end before
  // the test can check for them.
  await page.evaluate(`
    globalThis.seenLeaving = 0;
    new MutationObserver((changes) => {
      for (const { target } of changes) {
        const isLeaving = target.matches('[data-state="closed"]:is([role=menu], [role=dialog])');
        if (isLeaving && target.checkVisibility()) seenLeaving += 1;
      }
    }).observe(document.body, { subtree: true, attributeFilter: ['data-state'] });`);
  for (const surface of ['bottom-start', 'Branch actions', 'Add API key…']) {
    await page.evaluate('seenLeaving = 0');
    await button(surface).click();
    await page.keyboard.press('Escape');
    await expect.poll(() => page.evaluate('seenLeaving')).toBe(1);
    await leaving.waitFor({ state: 'detached' });
  }
});

it('a closed modal is removed immediately if the user prefers reduced motion', async () => {
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await button('Delete chat…').click();
  await page.getByRole('dialog').waitFor();
  // Presses Escape and looks for the modal in one script, so that its closing animation can't end before the check.
  const left = await page.evaluate<number>(`
    document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    new Promise((resolve) => {
      queueMicrotask(() => queueMicrotask(() => resolve(document.querySelectorAll('.app-modal').length)));
    })`);
  expect(left).toBe(0);
});
