/*
 * Tests the sidebar in a page whose data is created through requests to the service, not through
 * the interface. Before each test a project with three chats is set up while the page is still
 * closed, so a test can add projects or faults first and then open it. The helpers act on chats by
 * their titles and check both the order of the lists and the position of the focus, which has to
 * follow each keyboard action.
 */
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { clickRetry } from './click-retry';
import { eventually, WAIT } from './eventually';
import { undoFromNotification } from './sidebar-steps';
import { prepareWindowPage, type WindowPage } from './window-page';

/**
 * Hides the browser's global of the same name. Code that needs the real page, such as the switch
 * of the theme, is passed to it as a string.
 */
let window: WindowPage;
let page: Page;
let project: { id: string };

/**
 * Creates the chat with one request and names it with a second one. Chats made one after the other
 * thus have a definite order of age.
 */
async function newChat(title: string): Promise<string> {
  const path = '/chat/conversations';
  const { id } = await window.call<{ id: string }>('POST', path, { project_id: project.id });
  await window.call('PATCH', `${path}/${id}`, { title });
  return id;
}

/**
 * Returns the titles from top to bottom, so comparing the result with an array checks the order as
 * well.
 */
const rows = (list: 'Pinned' | 'Recents') =>
  page.getByRole('list', { name: list }).locator('.u-nav-row__title').allInnerTexts();
/**
 * Waits for a row that contains both the title and the focused element. The focus must be on
 * something inside the row, as the inner locator doesn't match the row itself.
 */
const isFocusAt = (list: 'Pinned' | 'Recents', chat: string) =>
  page
    .getByRole('list', { name: list })
    .getByRole('listitem')
    .filter({ hasText: chat, has: page.locator(':focus') })
    .waitFor(WAIT);
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
/**
 * Finds the row by a part of its text, ignoring case, and in whichever list it is. The titles in a
 * test must therefore not contain one another.
 */
const chooseFor = async (chat: string, action: string) => {
  const row = page.getByRole('listitem').filter({ hasText: chat });
  await row.getByRole('button', { name: 'More options' }).press('Enter');
  await page.getByRole('menuitem', { name: action }).press('Enter');
};

/** Waits until a page that has just been opened has moved the focus to its message field. */
const isPageOpen = () => page.locator(':focus[aria-label="Message"]').waitFor(WAIT);

async function openPage(): Promise<void> {
  await window.open();
  await isPageOpen();
}

beforeEach(async () => {
  window = await prepareWindowPage();
  ({ page } = window);
  await page.emulateMedia({ reducedMotion: 'reduce' });
  project = await window.call('POST', '/projects', { name: 'Checkout' });
  // Creates the chats one by one, because the lists show the newest first: "Taxes", "Totals",
  // "Plan".
  for (const title of ['Plan', 'Totals', 'Taxes']) await newChat(title);
});
afterEach(() => window.close());

it('the sidebar lets the user pin, rename and archive chats with the keyboard, and undo the archiving', async () => {
  await openPage();
  await eventually(async () => expect(await rows('Recents')).toEqual(['Taxes', 'Totals', 'Plan']));
  await chooseFor('Plan', 'Pin chat');
  await eventually(async () => expect(await rows('Pinned')).toEqual(['Plan']));
  // Pinning moves the row to another list. The focus has to move along, or a keyboard user would
  // lose their place.
  await isFocusAt('Pinned', 'Plan');

  await chooseFor('Totals', 'Rename chat');
  await page.getByRole('textbox', { name: 'Rename Totals' }).fill('Sums');
  // Escape must discard "Sums" and return the focus to the row, which still has its old title.
  // Enter below must save the new one.
  await press('Escape');
  await isFocusAt('Recents', 'Totals');
  await chooseFor('Totals', 'Rename chat');
  await page.getByRole('textbox', { name: 'Rename Totals' }).fill('Prices');
  await press('Enter');
  await eventually(async () => expect(await rows('Recents')).toContain('Prices'));

  await page.getByRole('button', { name: 'Project options' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Rename project' }).press('Enter');
  // The selector demands the focus, so the field has to take it by itself when it opens.
  await page.locator(':focus[aria-label="Rename Checkout"]').fill('Till');
  await press('Enter');
  await page.locator('.project-selector__name:focus', { hasText: 'Till' }).waitFor(WAIT);

  // Archives two chats but takes back only the first. The remaining list of just "Taxes" shows
  // that the undo worked and that it didn't affect the other chat.
  await undoFromNotification(page, () => chooseFor('Taxes', 'Archive chat'));
  await chooseFor('Prices', 'Archive chat');
  await eventually(async () => expect(await rows('Recents')).toEqual(['Taxes']));
  await isFocusAt('Recents', 'Taxes');
  // Loads the page again to show that the changes were saved and not merely displayed.
  await page.reload();
  await eventually(async () => expect(await rows('Pinned')).toEqual(['Plan']));
  await eventually(async () => expect(await rows('Recents')).toEqual(['Taxes']));
});

it('the menus of the sidebar have no serious accessibility problem in either theme', async () => {
  // Adds eight projects, which makes nine together with "Checkout", so the search below has others
  // to filter out.
  for (let number = 1; number < 9; number++) {
    await window.call('POST', '/projects', { name: `Project ${number}` });
  }
  await openPage();
  const selector = page.locator('.project-selector__name');
  for (const theme of ['light', 'dark']) {
    await page.evaluate(
      `for (const { dataset } of [document.documentElement, document.body]) dataset.theme = '${theme}'`,
    );
    await selector.press('Enter');
    // The leading space and the small letter are deliberate: the search must find "Checkout" in
    // spite of both.
    await page.getByRole('textbox', { name: 'Search projects' }).fill(' check');
    const found = page.getByRole('dialog').getByRole('button', { name: /^Checkout/ });
    await found.waitFor();
    expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
    await found.press('Enter');
    await isPageOpen();
    await eventually(async () => expect(await rows('Recents')).toHaveLength(3));

    await page.getByRole('button', { name: 'Project options' }).press('Enter');
    await page.getByRole('menuitem', { name: 'Archive chats' }).waitFor();
    expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
    // Closes the menu, so that the next check sees one menu at a time.
    await press('Escape');
    await page.getByRole('button', { name: 'Account menu' }).press('Enter');
    await page.getByRole('menuitem', { name: 'Logout' }).waitFor();
    expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
    await press('Escape');
  }
});

it("the sidebar shows an error instead of an empty list if the projects can't be loaded", async () => {
  const refuse = { kind: 'status', status: 500, path: '/projects', method: 'GET' };
  // Sets the fault before the page is opened, so that already the first attempt to load the
  // projects fails.
  await window.call('POST', '/test/faults', refuse);
  // Doesn't use the helper for opening the page, which would also wait for a focused message
  // field, while an error is expected in the main area here.
  await window.open();
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  await sidebar.getByText('Chats are unavailable right now.').waitFor();
  await page.getByRole('main').getByText('Chats are unavailable right now.').waitFor();
  // Makes sense only after both errors are displayed, since the text would also be missing from a
  // page that is still loading.
  expect(await page.getByText('Create new Project').count()).toBe(0);
  // Removes the fault first, because the retry would otherwise run into the same error.
  await window.call('DELETE', '/test/faults');
  await clickRetry(sidebar.getByRole('button', { name: 'Retry' }));
  await eventually(async () => expect(await rows('Recents')).toHaveLength(3));
});
