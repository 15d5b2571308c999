import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { type KitPage, serveComposerPage } from './kit-page';
import { seriousFindings } from './serious-findings';

let site: KitPage;
let page: Page;

beforeAll(async () => {
  site = await serveComposerPage();
});
afterAll(() => site.close());
beforeEach(async () => {
  page = await site.open({ reducedMotion: 'reduce' }, 'Quotes');
  await page.getByText('The queue needs a store').waitFor();
});
afterEach(() => page.context().close());

const add = () => page.getByRole('button', { name: 'Add selected text to chat' });
const comment = () => page.getByRole('textbox', { name: 'Annotation comment' });
const chip = () => page.getByRole('button', { name: '1 text annotation' }).first();
const focused = () => page.locator(':focus');
const quoted = () => page.getByRole('dialog', { name: 'Text annotation' });

/** From the beginning of one text to its end, or into another one. */
async function select(from = 'first', to = from): Promise<void> {
  const textOf = (block: string) => `document.querySelector('[data-block-id="${block}"]')`;
  await page.evaluate(`getSelection().setBaseAndExtent(${textOf(from)}, 0, ${textOf(to)}, 1)`);
}

it('quotes a passage and comments on it, all by keyboard', async () => {
  await select();
  await add().waitFor();
  expect(await seriousFindings(page)).toEqual([]);
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await comment().and(focused()).waitFor();
  expect(await seriousFindings(page)).toEqual([]);
  await page.keyboard.type('Which one?');
  await page.keyboard.press('Control+Enter');
  await comment().waitFor({ state: 'detached' });

  await chip().press('Enter');
  await quoted().getByText('User comment: Which one?').waitFor();
  expect(await seriousFindings(page)).toEqual([]);
  await quoted().getByRole('button', { name: 'Edit annotation 1' }).press('Enter');
  await page.keyboard.type(' Not this');
  await page.keyboard.press('Escape');
  await quoted().getByText('User comment: Which one?').waitFor();
  await quoted().getByRole('button', { name: 'Edit annotation 1' }).press('Enter');
  await page.keyboard.press('Control+A');
  await page.keyboard.type('Why?');
  await quoted().getByRole('button', { name: 'Save' }).press('Enter');
  await quoted().getByText('User comment: Why?').waitFor();
  await page.keyboard.press('Escape');
  await quoted().waitFor({ state: 'detached' });
  await chip().and(focused()).waitFor();
});

it('shows files that all can use, in both themes', async () => {
  // A document of its own: the hash alone would change nothing.
  await page.goto('about:blank');
  await page.goto(`${site.address}#Attachments`);
  await page.getByRole('button', { name: 'Preview grey-button.png' }).waitFor();
  expect(await seriousFindings(page)).toEqual([]);
  await page.getByRole('button', { name: 'Switch to dark' }).click();
  expect(await seriousFindings(page)).toEqual([]);
});

it('offers no passage of two texts, and none twice', async () => {
  await select();
  await add().waitFor();
  await select('first', 'second');
  await add().waitFor({ state: 'detached' });
  await select('second');
  await add().click();
  await comment().press('Escape');
  await select('second');
  await add().click();
  await page.getByRole('alert').getByText('This selection could not be added.').waitFor();
});

it('loses no comment to a scroll or a press elsewhere', async () => {
  const scroll = () => page.evaluate("dispatchEvent(new Event('scroll'))");
  await select();
  await add().waitFor();
  await scroll();
  await add().waitFor({ state: 'detached' });
  await select('second');
  await add().click();
  await comment().fill('Which disk?');
  await scroll();
  await page.getByRole('heading', { name: 'Composer' }).click();
  await comment().waitFor({ state: 'detached' });
  await chip().hover();
  await quoted().getByText('User comment: Which disk?').waitFor();
  await page.getByRole('heading', { name: 'Composer' }).hover();
  await quoted().waitFor({ state: 'detached' });
});
