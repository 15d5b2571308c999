/*
 * Checks in a real browser how modals and dialogs take, hold and return the focus, and which of
 * several open layers reacts to a key or a click. One kit serves the whole run, and each test
 * works on a new page in the shared `page` variable. Motion isn't reduced here, so a closed layer
 * can stay in the document for a while. The tests therefore wait for its removal or poll the focus
 * before they go on.
 */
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

/**
 * The names must match exactly: "Remove" would otherwise also find "Remove key…".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Prefers the label, because a text field has no text content and would give an empty string.
 */
const focused = () =>
  page.evaluate<string>(
    '(document.activeElement.getAttribute("aria-label") ?? document.activeElement.textContent)',
  );
/**
 * Turns a missing attribute into null, so that "no modal" can be told from a count, which is a
 * string such as '1'.
 */
const modalCount = () => page.evaluate<string | null>('document.body.dataset.modalCount ?? null');

it('a modal receives the focus, keeps it, and returns it when it closes', async () => {
  await button('Rename project…').focus();
  await page.keyboard.press('Enter');
  await expect.poll(focused).toBe('Project name');
  // Goes backwards from the first control, which must lead to the last one and not out of the
  // modal. Tab then wraps around the other way.
  await page.keyboard.press('Shift+Tab');
  await expect.poll(focused).toBe('Rename');
  await page.keyboard.press('Tab');
  await expect.poll(focused).toBe('Project name');
  await expect.poll(modalCount).toBe('1');

  await page.keyboard.press('Escape');
  await expect.poll(focused).toBe('Rename project…');
  // Waits until the modal has been removed, which happens after its closing animation.
  await expect.poll(() => page.getByRole('dialog', { includeHidden: true }).count()).toBe(0);
  // The attribute is removed with the last modal rather than set to '0'.
  await expect.poll(modalCount).toBe(null);
});

it('a dialog receives keys that are pressed immediately after it was opened', async () => {
  await button('Add API key…').focus();
  // Sends the keys without waiting for the page to react to Enter. The result 'abc' shows that no
  // letter was lost or typed elsewhere while the dialog opened.
  await Promise.all(['Enter', 'a', 'b', 'c'].map((key) => page.keyboard.press(key)));
  await expect.poll(() => page.getByLabel('API key', { exact: true }).inputValue()).toBe('abc');
});

it('a modal isn’t closed by pressing Escape in a menu of the modal, or by dragging the mouse out of the modal', async () => {
  await button('Rename project…').click();
  await button('Options').click();
  const item = page.getByRole('menuitem', { name: 'Also rename the folder' });
  await item.hover();
  await page.keyboard.press('Escape');
  await item.waitFor({ state: 'detached' });

  const dialog = page.getByRole('dialog');
  const panel = await dialog.boundingBox();
  if (!panel) throw new Error('The modal is gone');
  // The press starts inside the panel and ends on the backdrop, so it must not count as a click on
  // the backdrop.
  await page.mouse.move(panel.x + 5, panel.y + 5);
  await page.mouse.down();
  await page.mouse.move(20, 20);
  await page.mouse.up();
  await expect.poll(() => dialog.count()).toBe(1);

  // The pointer is still at 20, 20, outside the panel. Pressing there is enough to close the
  // modal, even before the button is released.
  await page.mouse.down();
  await dialog.waitFor({ state: 'detached' });
});

it('a confirmation dialog focuses the safe answer first', async () => {
  await button('Delete chat…').click();
  const dialog = page.getByRole('dialog', { name: 'Remove chat?' });
  await dialog.waitFor();
  expect(await dialog.getByRole('paragraph').textContent()).toBe(
    'This will permanently remove this chat. This action cannot be undone.',
  );
  await expect.poll(focused).toBe('Cancel');
  // Enter activates the focused button, so pressing it without reading must only cancel.
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'detached' });
  await expect.poll(focused).toBe('Delete chat…');
});

it('keys and clicks on the backdrop only affect the topmost dialog or modal', async () => {
  const dialogs = page.getByRole('dialog');
  await button('Providers…').click();
  await button('Remove key…').click();
  await expect.poll(focused).toBe('Cancel');
  await page.keyboard.press('Tab');
  await expect.poll(focused).toBe('Remove');
  // A click on the backdrop closes neither the confirmation nor the dialog below it.
  await page.mouse.click(10, 10);
  await expect.poll(focused).toBe('Remove');
  await expect.poll(() => dialogs.count()).toBe(2);
  await page.keyboard.press('Escape');
  await expect.poll(() => dialogs.count()).toBe(1);
  await expect.poll(focused).toBe('Remove key…');
  // The dialog is the topmost layer now, and unlike the confirmation it closes when its backdrop
  // is clicked.
  await page.mouse.click(10, 10);
  await expect.poll(() => dialogs.count()).toBe(0);
  await expect.poll(focused).toBe('Providers…');

  await button('Rename project…').click();
  await button('Options').click();
  await page.getByRole('menuitem', { name: 'Choose a folder…' }).click();
  await expect.poll(focused).toBe('Folder');
  // A trial runs the checks for a click without clicking. It fails if something lies over the
  // field, such as the modal below.
  await page.getByRole('textbox', { name: 'Folder' }).click({ trial: true });
  await page.keyboard.press('Escape');
  // The menu item that opened this dialog is gone, so the focus returns to the button of its menu.
  await expect.poll(focused).toBe('Options');
  await expect.poll(() => dialogs.count()).toBe(1);
  await page.mouse.click(10, 10);
  await expect.poll(focused).toBe('Rename project…');
});

it('after the user has confirmed the removal of a list row, a neighboring row gets the focus', async () => {
  const actions = (chat: string) => `Actions of ${chat}`;
  // Opens the confirmation for a row and returns with the focus on Cancel and the menu gone. The
  // callers can then answer it straight away.
  const ask = async (chat: string) => {
    await button(actions(chat)).click();
    await page.getByRole('menuitem', { name: 'Remove…' }).click();
    await expect.poll(focused).toBe('Cancel');
    // Waits until the menu has closed. The closing menu must not move the focus out of the dialog.
    await page.getByRole('menu', { includeHidden: true }).waitFor({ state: 'detached' });
    await expect.poll(focused).toBe('Cancel');
  };
  await ask('Faster full-text search');
  await button('Cancel').click();
  // The row still exists after cancelling, so its own button gets the focus back.
  await expect.poll(focused).toBe(actions('Faster full-text search'));

  await ask('Faster full-text search');
  await button('Remove').click();
  await expect.poll(focused).toBe(actions('Import folders of Markdown'));
  await ask('Sort attachments by size');
  await button('Remove').click();
  // The same row takes the focus after both removals, since it is a neighbor of the removed row
  // each time.
  await expect.poll(focused).toBe(actions('Import folders of Markdown'));
  // The focused button has a tooltip, which must not appear when the button gets the focus from a closed dialog.
  expect(await page.getByRole('tooltip').count()).toBe(0);
});
