/*
 * Checks how passages of a message are quoted, annotated and edited on a sample page, without
 * starting the whole application. One server is shared by all tests, while each test opens its own
 * page and closes that page's browser context. The locators are functions because the page
 * variable is replaced before each test. Most steps select text by script and then use the button
 * that appears next to the selection, so each selection must precede its click.
 */
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { type SamplePage, serveComposerPage } from './sample-page-browser';

let site: SamplePage;
let page: Page;

beforeAll(async () => {
  site = await serveComposerPage();
});
afterAll(() => site.close());
beforeEach(async () => {
  page = await site.open({ reducedMotion: 'reduce' }, 'Quotes');
  // The selection script needs the message blocks in the document, so the test begins only once
  // their text is visible.
  await page.getByText('The queue needs a store').waitFor();
});
afterEach(() => page.context().close());

const add = () => page.getByRole('button', { name: 'Add selected text to chat' });
const comment = () => page.getByRole('textbox', { name: 'Annotation comment' });
const chip = () => page.getByRole('button', { name: '1 text annotation' }).first();
const focused = () => page.locator(':focus');
const quoted = () => page.getByRole('dialog', { name: 'Text annotation' });

/** Selects text from the beginning of one block to the end of the same or another block. */
async function select(from = 'first', to = from): Promise<void> {
  const textOf = (block: string) => `document.querySelector('[data-block-id="${block}"]')`;
  // For an element, the offsets count child nodes and not characters. From 0 to 1 therefore covers
  // the first child of a block, which is enough when the text is a single node.
  await page.evaluate(`getSelection().setBaseAndExtent(${textOf(from)}, 0, ${textOf(to)}, 1)`);
}

it('a passage can be quoted and commented on with the keyboard', async () => {
  await select();
  await add().waitFor();
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  // Matches only if the comment field itself has the focus. The keys typed afterwards go to
  // whatever is focused, so they would otherwise be lost.
  await comment().and(focused()).waitFor();
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
  await page.keyboard.type('Which one?');
  await page.keyboard.press('Control+Enter');
  await comment().waitFor({ state: 'detached' });

  await chip().press('Enter');
  await quoted().getByText('User comment: Which one?').waitFor();
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
  await quoted().getByRole('button', { name: 'Edit annotation 1' }).press('Enter');
  await page.keyboard.type(' Not this');
  // Escape while editing must discard the added words, so the old comment is expected again. Only
  // the later edit, which ends with "Save", changes it.
  await page.keyboard.press('Escape');
  await quoted().getByText('User comment: Which one?').waitFor();
  await quoted().getByRole('button', { name: 'Edit annotation 1' }).press('Enter');
  await page.keyboard.press('Control+A');
  await page.keyboard.type('Why?');
  await quoted().getByRole('button', { name: 'Save' }).press('Enter');
  await quoted().getByText('User comment: Why?').waitFor();
  await page.keyboard.press('Escape');
  await quoted().waitFor({ state: 'detached' });
  // Closing the dialog must return the focus to the button that opened it, so that a keyboard user
  // keeps their place.
  await chip().and(focused()).waitFor();
});

it('attachments have no serious accessibility problem in either theme', async () => {
  // Opens an empty page first. Without it, only the fragment of the address would change, and the page wouldn't load
  // again.
  await page.goto('about:blank');
  await page.goto(`${site.address}#Attachments`);
  await page.getByRole('button', { name: 'Preview grey-button.png' }).waitFor();
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
  await page.getByRole('button', { name: 'Switch to dark' }).click();
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
});

it("the user can't quote the same text twice, or text that spans two messages", async () => {
  await select();
  await add().waitFor();
  await select('first', 'second');
  await add().waitFor({ state: 'detached' });
  await select('second');
  await add().click();
  // Escape closes the comment field but keeps the quote. That is why adding the same passage again
  // below is refused.
  await comment().press('Escape');
  await select('second');
  await add().click();
  await page.getByRole('alert').getByText('This selection could not be added.').waitFor();
});

it('a comment is saved when the user scrolls or clicks elsewhere', async () => {
  const scroll = () => page.evaluate("dispatchEvent(new Event('scroll'))");
  await select();
  await add().waitFor();
  // Without an open comment, scrolling just removes the button. The same event is sent later with
  // a comment in the field, and then the text must survive.
  await scroll();
  await add().waitFor({ state: 'detached' });
  await select('second');
  await add().click();
  await comment().fill('Which disk?');
  await scroll();
  await page.getByRole('heading', { name: 'Composer' }).click();
  await comment().waitFor({ state: 'detached' });
  // The pointer alone opens the annotation here, while the first test uses the Enter key. Moving
  // the pointer away must close it again.
  await chip().hover();
  await quoted().getByText('User comment: Which disk?').waitFor();
  await page.getByRole('heading', { name: 'Composer' }).hover();
  await quoted().waitFor({ state: 'detached' });
});
