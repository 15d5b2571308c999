/*
 * Checks the panel of changed files in a real browser: scroll position in a long diff, copying,
 * keyboard use and accessibility. One sample site is started for the whole file and closed at the
 * end, and each test opens its own page there, choosing the sample by the hash of the address. The
 * long diff renders a part of its rows at a time, so the tests calculate with rows of 24 pixels
 * and recognize lines by the number in their text. Updates arrive asynchronously, which is why
 * nearly every action is followed by a wait for its visible result.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { eventually } from './eventually';
import { type SamplePage, serveChangesPage } from './sample-page-browser';
import { STEP_TIMEOUT_MS } from './step-timeout';

let site: SamplePage;

beforeAll(async () => {
  site = await serveChangesPage();
});
// `site` is undefined if starting it has failed, hence the `?.`.
afterAll(() => site?.close());

/**
 * Each page gets a context of its own, which shares no cookies or storage with other tests.
 * Closing the context at the end of a test also closes the page.
 */
async function open(hash = ''): Promise<Page> {
  const context = await site.browser.newContext({ viewport: { width: 1000, height: 700 } });
  context.setDefaultTimeout(STEP_TIMEOUT_MS);
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const page = await context.newPage();
  await page.goto(`${site.address}#${hash}`);
  // Waits only for the text of the long file, not for its syntax highlighting, which takes too long on a busy computer.
  await page
    .locator(hash === 'long' ? '.diff-row' : '.code-word')
    .first()
    .waitFor();
  return page;
}

const scrollTo = (page: Page, top: number) =>
  page.locator('.diff-files').evaluate((surface, to) => surface.scrollTo(0, to), top);

/**
 * Matches any row that contains the text, so the text must be unique among the rendered rows. The
 * result is undefined if the row has no box.
 */
const topOf = async (page: Page, text: string) =>
  (await page.locator('.diff-row', { hasText: text }).boundingBox())?.y;

describe('a long diff', () => {
  it('keeps its scroll position when the file or the view changes', async () => {
    const page = await open('long');
    // Puts row 10,000 at the top, so that `value10010` is ten rows below it and well inside the
    // window.
    await scrollTo(page, 24 * 10_000);
    const line = "export const value10010 = '10010'; // value";
    await page.getByText(line, { exact: true }).waitFor();
    const before = await topOf(page, line);
    await page.evaluate(
      `write('src/long.ts', Array.from({ length: 100 }, (_, line) => 'new ' + line), 50)`,
    );
    // Inserting 100 lines near the start turns number 10000 into 10100. Without this wait, the
    // position could be compared before the change has been displayed, and the test would prove
    // nothing.
    await eventually(async () =>
      expect(await page.locator('.diff-numbers').first().textContent()).toContain('10100'),
    );
    // The line must be at the same position as before, although it has been rendered again.
    await eventually(async () => expect(await topOf(page, line)).toBe(before));
    await page.getByRole('button', { name: 'Switch to split view' }).click();
    await page.getByRole('button', { name: 'Switch to unified view' }).waitFor();
    await eventually(async () => expect(await topOf(page, line)).toBe(before));

    // Switches the view immediately after scrolling, before the page has received the last scroll event.
    await page.evaluate(`document.querySelector('.diff-files').scrollTo(0, 24 * 5000);
      document.querySelector('[aria-label="Switch to unified view"]').click()`);
    // Row 5,010 contains `value4910`, because the 100 inserted lines have moved the text down:
    // 5010 - 100 = 4910.
    await page.getByText("export const value4910 = '4910'; // value", { exact: true }).waitFor();

    await page.getByRole('button', { name: 'Collapse src/long.ts' }).click();
    await page.getByRole('button', { name: 'Expand src/long.ts' }).click();
    await page.getByText("export const value0 = '0'; // value", { exact: true }).waitFor();
    await page.context().close();
  });

  it("copies all selected lines, including those that aren't rendered", async () => {
    const page = await open('long');
    // Waits until the line has its own element. At first, several lines share one, and replacing the shared element
    // would remove a selection that ends in it.
    const boxOf = async (line: string) => {
      // An exact match needs an element whose whole text is this line, so a shared element doesn't
      // count. `boundingBox` waits until there is one.
      const box = await page.getByText(line, { exact: true }).boundingBox();
      if (!box) throw new Error(`The line isn't visible: ${line}`);
      return box;
    };
    const start = await boxOf("export const value2 = '2'; // value");
    // Clicks into the middle of the 24-pixel row and before its first character, so that the
    // copied text begins with the complete line.
    await page.mouse.click(start.x + 1, start.y + 12);
    await scrollTo(page, 24 * 3000);
    const end = await boxOf("export const value3010 = '3010'; // value");
    await page.keyboard.down('Shift');
    await page.mouse.click(end.x + 1, end.y + 12);
    await page.keyboard.up('Shift');
    // Moves both ends of the selection far out of view before copying, so the text can't come from
    // rendered rows alone.
    await scrollTo(page, 24 * 9000);
    await page.getByText("export const value9010 = '9010'; // value").waitFor();
    await page.keyboard.press('Control+C');
    // Waits until the clipboard contains the text, because `press` doesn't wait for the page to copy it.
    const copied = await eventually(async () => {
      const text = await page.evaluate<string>('navigator.clipboard.readText()');
      expect(text).not.toBe('');
      return text.split('\n');
    });
    expect(copied).toHaveLength(3009);
    expect([copied[0], copied[1500]]).toEqual([
      "export const value2 = '2'; // value",
      "export const value1502 = '1502'; // value",
    ]);
    await page.context().close();
  });
});

it('the changes panel can be used with the keyboard', async () => {
  const page = await open();
  const press = (key: string) => page.keyboard.press(key);
  await page.getByRole('button', { name: 'Collapse src/sync/index.ts' }).focus();
  await press('Enter');
  await page.getByRole('button', { name: 'Expand src/sync/index.ts' }).waitFor();
  // Enter acts on the control two Tab stops after the file's button. Another focusable element in
  // between would make this press something else.
  await press('Tab');
  await press('Tab');
  await press('Enter');
  await eventually(async () => expect(await page.getByText('2 files').isVisible()).toBe(true));

  await page.getByRole('button', { name: 'Diff source' }).focus();
  await press('Enter');
  await press('ArrowDown');
  // Focuses the item directly, so its position in the menu doesn't matter. Without `exact`, a name
  // such as "Unstaged" would match too.
  await page.getByRole('menuitemradio', { name: 'Staged', exact: true }).focus();
  await press('Enter');
  // The file collapsed at the beginning is expected to be collapsed with the other source as well.
  await page.getByRole('button', { name: 'Expand src/sync/index.ts' }).waitFor();
  await page.getByRole('textbox', { name: 'Search diff' }).fill('DRAFT ');
  await page.getByRole('status', { name: /^\d+ matches$/ }).waitFor();
  await page.context().close();
});

it.each(['light', 'dark'])(
  'the changes panel has no serious accessibility problem in the %s theme',
  async (theme) => {
    const page = await open();
    if (theme === 'dark') await page.getByRole('button', { name: 'Switch to dark' }).click();
    const panel = '.changes-page__panel';
    expect(await findSeriousAccessibilityProblems(page, panel)).toEqual([]);
    await page.getByRole('button', { name: 'Switch to split view' }).click();
    await page.getByRole('button', { name: 'Switch to unified view' }).waitFor();
    expect(await findSeriousAccessibilityProblems(page, panel)).toEqual([]);
    await page.getByRole('button', { name: 'Show changes' }).click();
    // Waits for the highlighted words, so that the check includes their colors.
    await page.locator('.changes__diff .code-word').first().waitFor();
    expect(await findSeriousAccessibilityProblems(page, panel)).toEqual([]);
    await page.context().close();
  },
);
