import type { Locator, Page } from 'playwright-core';
import { eventually, WAIT } from './eventually';

/**
 * Clicks a menu item with a script, and only once. On a slow page, Playwright may report a click as failed although it
 * has had its effect.
 */
const choose = (item: Locator) =>
  item.evaluate((element) => element.click(), null, { timeout: 2000 });

/**
 * Selects an item of the account menu. Tries again if the menu has closed, which happens when a new page takes the
 * focus.
 */
export async function chooseInAccountMenu(page: Page, name: string): Promise<void> {
  const item = page.getByRole('menuitem', { name });
  await eventually(async () => {
    if (!(await item.isVisible())) {
      // Uses a short timeout, because the click can't succeed if the menu has opened in the meantime and covers the
      // button.
      await page.getByRole('button', { name: 'Account menu' }).click({ timeout: 2000 });
    }
    await choose(item);
  });
}

/**
 * Runs an action and clicks "Undo" in its notification. This is done in the page, because the button is only displayed
 * for a moment.
 */
export async function undoFromNotification(page: Page, act: () => Promise<void>): Promise<void> {
  await page.evaluate(`
    globalThis.takenBack = new Promise((resolve) => {
      new MutationObserver((_changes, observer) => {
        const undo = document.querySelector('[data-sonner-toast] [data-button]');
        if (!undo) return;
        observer.disconnect();
        requestAnimationFrame(() => resolve(undo.click()));
      }).observe(document.body, { childList: true, subtree: true });
    });
    null;
  `);
  await act();
  await page.evaluate('takenBack');
}

/** Opens a chat and waits until it is displayed. Before that, typed text would belong to the previous chat. */
export async function showChat(page: Page, id: string): Promise<void> {
  await page.evaluate(`
    history.pushState(null, '', '/chat/${id}');
    dispatchEvent(new PopStateEvent('popstate'));
  `);
  await page.locator(`.chat-thread-scroll[data-conversation-id="${id}"]`).waitFor(WAIT);
}

/**
 * Opens a new chat and waits until its permissions are displayed. Before that, typed text could belong to another chat.
 */
export async function openNewChat(page: Page, permissions: string): Promise<void> {
  await eventually(async () => {
    await page.keyboard.press('Control+n');
    await page.getByRole('heading', { name: /you want to build/ }).waitFor({ timeout: 5000 });
    await page.getByText(permissions).waitFor({ timeout: 5000 });
  });
}

/** Opens the settings with the keyboard. Tries again, because a page that is still loading ignores the keys. */
export async function openSettings(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Account menu' }).waitFor(WAIT);
  await eventually(async () => {
    await page.keyboard.press('Control+,');
    await page.getByRole('heading', { name: 'Account' }).waitFor({ timeout: 1000 });
  });
}

async function chooseInSelector(page: Page, name: string | RegExp): Promise<void> {
  const item = page.getByRole('menuitem', { name });
  await eventually(async () => {
    // Doesn't press the button again if the menu has opened in the meantime, because that would close it.
    if (!(await item.isVisible()))
      await page.locator('.project-selector__name').press('Enter', WAIT);
    await choose(item);
  });
}

export const chooseProject = (page: Page, name: string) =>
  chooseInSelector(page, new RegExp(`^${name}`));

/** Opens a project in a new tab, and selects that tab. */
export async function openProjectTab(page: Page, name: string): Promise<void> {
  await chooseInSelector(page, `Open ${name} as a new tab`);
  await page.getByRole('tab', { name }).click(WAIT);
}
