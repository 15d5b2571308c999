import type { Page } from 'playwright-core';
import { WAIT } from './eventually';

/** What people do in the sidebar, for tests that are about something else. */

export async function chooseInAccountMenu(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Account menu' }).click(WAIT);
  await page.getByRole('menuitem', { name }).click(WAIT);
}

const openSelector = (page: Page) => page.locator('.project-selector__name').press('Enter', WAIT);

export async function chooseProject(page: Page, name: string): Promise<void> {
  await openSelector(page);
  await page.getByRole('menuitem', { name: new RegExp(`^${name}`) }).press('Enter', WAIT);
}

/** Opens the project beside the one that the user is in, and goes there. */
export async function openProjectTab(page: Page, name: string): Promise<void> {
  await openSelector(page);
  await page.getByRole('menuitem', { name: `Open ${name} as a new tab` }).press('Enter', WAIT);
  await page.getByRole('tab', { name }).click(WAIT);
}
