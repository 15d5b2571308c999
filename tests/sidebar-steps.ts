import type { Locator, Page } from 'playwright-core';
import { eventually, WAIT } from './eventually';

/** What people do in the sidebar, for tests that are about something else. */

/** Once at most: a press that has had its effect may still fail, when the page takes long to show it. */
const choose = (item: Locator) =>
  item.evaluate((element) => element.click(), null, { timeout: 2000 });

/** A page that has just opened takes the focus, which closes whatever menu is open. */
export async function chooseInAccountMenu(page: Page, name: string): Promise<void> {
  const item = page.getByRole('menuitem', { name });
  await eventually(async () => {
    if (!(await item.isVisible())) {
      // An open menu hides it, also one that opens only now.
      await page.getByRole('button', { name: 'Account menu' }).click({ timeout: 2000 });
    }
    await choose(item);
  });
}

/** Takes back what is done, in the page itself: the button is there for a moment only. */
export async function takeBack(page: Page, act: () => Promise<void>): Promise<void> {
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

/** Until it is drawn, what is typed belongs to the chat before. */
export async function showChat(page: Page, id: string): Promise<void> {
  await page.evaluate(`
    history.pushState(null, '', '/chat/${id}');
    dispatchEvent(new PopStateEvent('popstate'));
  `);
  await page.locator(`.chat-thread-scroll[data-conversation-id="${id}"]`).waitFor(WAIT);
}

/** What is written before its permissions show belongs to the chat before, or to another new one. */
export async function openNewChat(page: Page, permissions: string): Promise<void> {
  await eventually(async () => {
    await page.keyboard.press('Control+n');
    await page.getByRole('heading', { name: /you want to build/ }).waitFor({ timeout: 5000 });
    await page.getByText(permissions).waitFor({ timeout: 5000 });
  });
}

/** By keyboard. A page that is still opening hears no key. */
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
    // Another press would close what has opened late.
    if (!(await item.isVisible()))
      await page.locator('.project-selector__name').press('Enter', WAIT);
    await choose(item);
  });
}

export const chooseProject = (page: Page, name: string) =>
  chooseInSelector(page, new RegExp(`^${name}`));

/** Opens the project beside the one that the user is in, and goes there. */
export async function openProjectTab(page: Page, name: string): Promise<void> {
  await chooseInSelector(page, `Open ${name} as a new tab`);
  await page.getByRole('tab', { name }).click(WAIT);
}
