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
const focused = () =>
  page.evaluate<string>(
    '(document.activeElement.getAttribute("aria-label") ?? document.activeElement.textContent)',
  );
const modalCount = () => page.evaluate<string | null>('document.body.dataset.modalCount ?? null');

it('moves the focus into a modal, keeps it there and gives it back', async () => {
  await button('Rename project…').focus();
  await page.keyboard.press('Enter');
  await expect.poll(focused).toBe('Project name');
  await page.keyboard.press('Shift+Tab');
  expect(await focused()).toBe('Rename');
  await page.keyboard.press('Tab');
  expect(await focused()).toBe('Project name');
  expect(await modalCount()).toBe('1');

  await page.keyboard.press('Escape');
  expect(await focused()).toBe('Rename project…');
  // Gone once its exit has played.
  await expect.poll(() => page.getByRole('dialog', { includeHidden: true }).count()).toBe(0);
  expect(await modalCount()).toBe(null);
});

it('leaves Escape to an open menu, and a press that began inside to the panel', async () => {
  await button('Rename project…').click();
  await button('Options').click();
  const item = page.getByRole('menuitem', { name: 'Also rename the folder' });
  await item.hover();
  await page.keyboard.press('Escape');
  await item.waitFor({ state: 'detached' });

  const dialog = page.getByRole('dialog');
  const panel = await dialog.boundingBox();
  if (!panel) throw new Error('The modal is gone');
  await page.mouse.move(panel.x + 5, panel.y + 5);
  await page.mouse.down();
  await page.mouse.move(20, 20);
  await page.mouse.up();
  expect(await dialog.count()).toBe(1);

  await page.mouse.down();
  await dialog.waitFor({ state: 'detached' });
});

it('asks with the safe answer first', async () => {
  await button('Delete chat…').click();
  const dialog = page.getByRole('dialog', { name: 'Remove chat?' });
  await dialog.waitFor();
  expect(await dialog.getByRole('paragraph').textContent()).toBe(
    'This will permanently remove this chat. This action cannot be undone.',
  );
  expect(await focused()).toBe('Cancel');
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'detached' });
  expect(await focused()).toBe('Delete chat…');
});
