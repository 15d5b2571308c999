/*
 * Checks in a real browser how answers of a sample transcript look and react: blocked scripts,
 * text direction, tables, file links, diagrams and accessibility. One server, started before the
 * tests and closed after them, is shared by all tests. Each test opens its own page and closes
 * that page's browser context at the end. Most of the measuring code is passed to the page as a
 * string, so it runs there and hands back plain numbers or text for the assertions.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { type SamplePage, serveTranscriptPage } from './sample-page-browser';

let site: SamplePage;

beforeAll(async () => {
  site = await serveTranscriptPage();
});
afterAll(() => site.close());

/**
 * Uses the name twice: to open the page, and to wait for the region with that accessible name. The
 * region therefore exists when a test starts to look for something in it.
 */
async function openAnswer(name: string): Promise<Page> {
  const page = await site.open({ reducedMotion: 'reduce' }, name);
  await page.getByRole('region', { name }).waitFor();
  return page;
}

it("an answer can't run scripts, and loads nothing from other sites", async () => {
  const page = await openAnswer('Hostile');
  // Collects the addresses of requests that don't begin with the address of the sample site.
  const strangers: string[] = [];
  page.on('request', (request) => {
    if (!request.url().startsWith(site.address)) strangers.push(request.url());
  });
  // The listener was added after the page had loaded, so requests of the first load were missed.
  // Loading again lets it record them.
  await page.reload();
  // The index starts at 0, so this waits for the second diagram, whether it was drawn or replaced
  // by its fallback.
  await page.locator('.mermaid-diagram__svg, .mermaid-diagram__fallback').nth(1).waitFor();

  const links = await page.locator('main a').all();
  // Right clicks must not open anything, so the list is checked before the left clicks begin. With
  // `force`, the click doesn't wait for the link to pass the usual checks, such as not being
  // covered.
  for (const link of links) await link.click({ button: 'right', force: true });
  expect(await page.evaluate('opened')).toEqual([]);
  for (const link of links) {
    await link.click({ force: true });
    // A middle click on a normal link opens a new tab in the same context, which is why the number
    // of pages is checked below.
    await link.click({ button: 'middle', force: true });
  }
  expect(await page.evaluate('window.hostile')).toBeUndefined();
  expect(strangers).toEqual([]);
  expect(page.context().pages()).toHaveLength(1);
  // Still the address that was opened, so no click led the page elsewhere.
  expect(page.url()).toBe(`${site.address}#Hostile`);
  await page.context().close();
});

it("an answer in a right-to-left language begins on the right, but its code doesn't change direction", async () => {
  const page = await openAnswer('From the right');
  // The three child nodes of the paragraph come first and the paragraph itself last, so the fourth
  // number is its right edge. Going by right edges, text that runs from right to left gives
  // falling numbers, for example 800, 700 and 640 with an edge of 800.
  const [before, code, after, edge] = await page.evaluate<number[]>(`(() => {
    const paragraph = document.querySelector('main .markdown-content p');
    const rightOf = (node) => {
      const range = document.createRange();
      range.selectNode(node);
      return Math.round(range.getBoundingClientRect().right);
    };
    return [...paragraph.childNodes, paragraph].map(rightOf);
  })()`);
  expect(before).toBe(edge);
  expect(before).toBeGreaterThan(code ?? 0);
  expect(code).toBeGreaterThan(after ?? 0);
  await page.context().close();
});

it('the icon of a link stays next to its text if a footnote is in the same line', async () => {
  const page = await openAnswer('An answer');
  // Measures the icon relative to its parent element, because the footnote may move the whole line
  // down. Such a move changes both positions alike and leaves the distance as it was.
  const [before, after] = await page.evaluate<number[]>(`(() => {
    const icon = document.querySelector('.markdown-link__inline-icon');
    const topOf = (element) => element.getBoundingClientRect().top;
    const distance = () => Math.round(topOf(icon) - topOf(icon.parentElement));
    const alone = distance();
    icon.parentElement.insertAdjacentHTML('afterend', '<sup>1</sup>');
    return [alone, distance()];
  })()`);
  expect(after).toBe(before);
  await page.context().close();
});

it('a long name in a table leaves enough room for the text in the other columns', async () => {
  const page = await openAnswer('A wide table');
  const box = await page.getByRole('cell').first().boundingBox();
  // A column that is squeezed by the long name would break its text into many short lines and make
  // the cell tall. A missing box gives undefined, which fails here too.
  expect(box?.height).toBeLessThan(100);
  await page.context().close();
});

it('the columns of a table keep their positions while the answer is being written', async () => {
  const page = await openAnswer('Growing answer');
  // Looks at the table in every frame until its text includes the last expected words. The left
  // edges of the first row become one string, such as "20,180,340", and the set keeps different
  // strings only. If a column moved from 180 to 190, the set would hold two strings and the length
  // check would fail.
  const places = await page.evaluate<string[]>(`new Promise((resolve) => {
    const seen = new Set();
    const look = () => {
      const table = document.querySelector('table');
      const leftOf = (cell) => Math.round(cell.getBoundingClientRect().left);
      if (table) seen.add(String([...table.rows[0].cells].map(leftOf)));
      if (table?.textContent.includes('the queue')) resolve([...seen]);
      else requestAnimationFrame(look);
    };
    look();
  })`);
  expect(places).toHaveLength(1);
  await page.context().close();
});

it('clicking a link to a file or document in an answer opens that file or document', async () => {
  const page = await openAnswer('An answer');
  await page.getByRole('link', { name: 'draft-store.ts:12' }).click();
  await page.getByRole('link', { name: 'format notes' }).click();
  // The entries are in the order of the clicks. The ":12" in the text of the first link isn't part
  // of its entry.
  expect(await page.evaluate('opened')).toEqual([
    'file src/sync/draft-store.ts',
    'document docs/format.md',
  ]);
  await page.context().close();
});

it.each([
  ['on the name', 40],
  ['next to the name', 300],
])('a click %s of a created file opens the file', async (_where, x) => {
  const page = await openAnswer('Files');
  // The position counts from the top left corner of the name element, so both clicks hit the same
  // element, once at its text and once to the right of it.
  await page
    .locator('.file-card__name')
    .first()
    .click({ position: { x, y: 9 } });
  await page.getByText('export const value0 =').waitFor();
  await page.context().close();
});

it("dragging over the name of a created file selects the name, and doesn't open the file", async () => {
  const page = await openAnswer('Files');
  const name = page.locator('.file-card__name').first();
  const { x, y } = (await name.boundingBox()) ?? { x: 0, y: 0 };
  await page.mouse.move(x + 2, y + 9);
  await page.mouse.down();
  // Moves in five steps, so that the page receives several move events while the button is down,
  // as in a real drag.
  await page.mouse.move(x + 60, y + 9, { steps: 5 });
  await page.mouse.up();
  const selectedText = await page.evaluate<string>('getSelection().toString()');
  expect(selectedText).not.toBe('');
  // The drag covers 58 pixels, which may be just a part of the name, so the selection only has to
  // occur in it.
  expect(await name.textContent()).toContain(selectedText);
  expect(await page.getByText('export const value0 =').count()).toBe(0);
  await page.context().close();
});

it("the buttons of a prompt don't cover the text of its answer", async () => {
  const page = await openAnswer('Answers');
  // Takes the horizontal line through the middle of the buttons and looks for a line of the answer
  // that crosses it and reaches past their left edge. With buttons from 100 to 120 that start at
  // 500, the middle is 110: a text line from 105 to 125 that ends at 620 is covered, one that ends
  // at 480 isn't. Returning the paragraph's text shows in a failure which answer is affected.
  const covered = await page.evaluate(`
    [...document.querySelectorAll('.chat-message-meta')].flatMap((actions) => {
      const { left, top, bottom } = actions.getBoundingClientRect();
      const middle = (top + bottom) / 2;
      const isUnder = (line) => line.top < middle && line.bottom > middle && line.right > left;
      const answer = actions.closest('.chat-message-list__row').nextElementSibling;
      const paragraph = answer.querySelector('.answer-stream p').firstChild;
      const words = document.createRange();
      words.selectNode(paragraph);
      return [...words.getClientRects()].some(isUnder) ? [paragraph.textContent] : [];
    })`);
  expect(covered).toEqual([]);

  // Fills the paragraph with enough words to wrap, then compares the first two lines. Equal widths
  // mean that the first line isn't shortened to make room for the buttons.
  const [first, second] = await page.evaluate<number[]>(`(() => {
    const paragraph = document.querySelector('.answer-stream:first-child p');
    paragraph.textContent = 'word '.repeat(200);
    const words = document.createRange();
    words.selectNodeContents(paragraph);
    return [...words.getClientRects()].map(({ width }) => width);
  })()`);
  // Without this check, two missing widths would count as equal.
  expect(first).toBeGreaterThan(0);
  expect(first).toBe(second);
  await page.context().close();
});

it('a diagram can be enlarged, and zoomed around the pointer', async () => {
  const page = await openAnswer('A diagram');
  await page.getByRole('button', { name: 'Maximise' }).click();
  const dialog = page.getByRole('dialog', { name: 'Diagram preview' });
  const zoom = dialog.getByRole('status');
  // The text of the zoom level may change a moment after the click, so it is read repeatedly.
  await expect.poll(() => zoom.textContent()).toBe('100%');
  expect(await dialog.getByRole('button', { name: 'Reset to 100%' }).isDisabled()).toBe(true);

  for (let step = 0; step < 8; step++) {
    await dialog.getByRole('button', { name: 'Zoom in' }).click();
  }
  await expect.poll(() => zoom.textContent()).toBe('300%');
  const card = dialog.getByText('DraftQueue');
  // Throws if the card has no box, so a missing card can't pass for a position.
  const middleOf = async () => {
    const box = await card.boundingBox();
    if (!box) throw new Error('not on the page');
    return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  };
  const before = await middleOf();
  // Puts the pointer on the middle of the card. Zooming around the pointer keeps the point below
  // it in place, so the card's middle should hardly move.
  await page.mouse.move(before.x, before.y);
  // Control has to be held during the wheel movement, which then changes the zoom from 300% to
  // 222%.
  await page.keyboard.down('Control');
  await page.mouse.wheel(0, 30);
  await page.keyboard.up('Control');
  await expect.poll(() => zoom.textContent()).toBe('222%');
  const after = await middleOf();
  // Only compares the horizontal position. The diagram's whole height fits into the window, so it can't be scrolled
  // vertically.
  expect(Math.abs(after.x - before.x)).toBeLessThan(4);

  // Dragging moves the enlarged diagram along with the pointer, here 60 pixels to the left. With 0
  // digits, the comparison accepts a difference of less than half a pixel.
  await page.mouse.down();
  await page.mouse.move(after.x - 60, after.y, { steps: 3 });
  await page.mouse.up();
  await expect.poll(async () => (await middleOf()).x).toBeCloseTo(after.x - 60, 0);

  await dialog.getByRole('button', { name: 'Fit to screen' }).click();
  await expect.poll(() => zoom.textContent()).toBe('100%');
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  await page.context().close();
});

it.each(['light', 'dark'])(
  'the transcript has no serious accessibility problem in the %s theme',
  async (theme) => {
    // Opens the page without a name, because this test needs several parts of the transcript at
    // once.
    const page = await site.open({ reducedMotion: 'reduce' });
    if (theme === 'dark') await page.getByRole('button', { name: 'Switch to dark' }).click();
    // Waits for the sixth diagram, as the check should run on drawn content.
    await page.locator('.mermaid-diagram__svg').nth(5).waitFor();
    await page.locator('.code-word').first().waitFor();
    // Expands these parts first, so that the check also covers what they reveal.
    for (const name of [
      /^Worked for/,
      /^Listed 1 time/,
      'Show details for Run npm run typecheck',
    ]) {
      await page
        .getByRole('region', { name: 'Finished turn' })
        .getByRole('button', { name })
        .click();
    }
    expect(await findSeriousAccessibilityProblems(page, 'main')).toEqual([]);
    await page.context().close();
  },
);
