import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeMarkdownEscapes } from '../app/renderer/conversation/sending/literal-marks';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { type SamplePage, serveComposerPage } from './sample-page-browser';

let site: SamplePage;

beforeAll(async () => {
  site = await serveComposerPage();
});
afterAll(() => site.close());

const fieldOf = (page: Page) => page.getByRole('textbox', { name: 'Message' });
const handed = (page: Page) => page.evaluate<string[]>('handed');

async function openState(name: string): Promise<Page> {
  const page = await site.open({ reducedMotion: 'reduce' }, name);
  await page.locator('.prompt-markdown-editor').waitFor();
  return page;
}

it('a formatted prompt is sent as Markdown, and the Up key restores the formatted prompt in the composer', async () => {
  const page = await openState('Empty');
  const field = fieldOf(page);
  await field.click();
  await page.keyboard.type('- first');
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('second_item of Map<T>, 2 * 3 * *4*');
  await page.keyboard.press('Enter');
  await expect
    .poll(() => handed(page))
    .toEqual(['send - first\n- second_item of Map<T>, 2 * 3 * *4*']);
  await expect.poll(() => field.textContent()).toBe('');

  await page.keyboard.type('another');
  await page.getByRole('button', { name: 'Send message' }).click();
  await expect.poll(() => handed(page)).toHaveLength(2);
  // Types as slowly as a person, because the editor ignores movements of the caret right after it has received the focus.
  await page.keyboard.type('begun', { delay: 30 });
  await page.keyboard.press('Home');
  await page.keyboard.press('ArrowUp');
  await expect.poll(() => field.textContent()).toBe('another');
  await page.keyboard.press('ArrowUp');
  await expect.poll(() => field.locator('li').count()).toBe(2);
  await page.keyboard.press('Control+End');
  await page.context().close();
});

it('the text of a right-to-left list item begins next to its marker', async () => {
  const page = await openState('Empty');
  await fieldOf(page).click();
  await page.keyboard.type('- مرحبا');
  const gap = () =>
    page.evaluate<number>(`(() => {
      const item = document.querySelector('.prompt-markdown-editor li');
      const words = document.createRange();
      words.selectNodeContents(item.querySelector('p'));
      return item.getBoundingClientRect().right - words.getBoundingClientRect().right;
    })()`);
  await expect.poll(gap).toBeLessThan(1);
  await page.context().close();
});

it("an empty prompt isn't sent", async () => {
  const page = await openState('Empty');
  await fieldOf(page).click();
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+Enter');
  expect(await handed(page)).toEqual([]);
  await page.context().close();
});

it('the user can take back a queued prompt, steer the running turn, and stop it', async () => {
  const page = await openState('Running');
  const field = fieldOf(page);
  await field.click();
  await page.keyboard.press('ArrowUp');
  await expect.poll(() => field.textContent()).toBe('Taken back');
  await page.keyboard.press('Enter');
  await expect.poll(() => field.textContent()).toBe('');
  await page.keyboard.type('now');
  await page.keyboard.press('Control+Enter');
  await expect.poll(() => handed(page)).toEqual(['send Taken back', 'steer now']);
  const stop = page.getByRole('button', { name: 'Stop generating' });
  await expect
    .poll(async () => {
      await stop.click();
      return (await handed(page)).at(-1);
    })
    .toBe('stop ');
  await page.context().close();
});

it('a rejected prompt returns to the message field', async () => {
  const page = await openState('Refused');
  await fieldOf(page).click();
  await page.keyboard.type('**not** this');
  await page.keyboard.press('Enter');
  await expect.poll(() => fieldOf(page).textContent()).toBe('not this');
  expect(await fieldOf(page).locator('strong').textContent()).toBe('not');
  await page.context().close();
});

it("Enter doesn't send the prompt while an input method is composing a word", async () => {
  const page = await openState('Empty');
  await fieldOf(page).click();
  const session = await page.context().newCDPSession(page);
  await session.send('Input.imeSetComposition', {
    text: 'かな',
    selectionStart: 2,
    selectionEnd: 2,
  });
  await session.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key: 'Enter',
    code: 'Enter',
    windowsVirtualKeyCode: 229,
  });
  expect(await handed(page)).toEqual([]);
  await session.send('Input.insertText', { text: '仮名' });
  await page.keyboard.press('Enter');
  await expect.poll(() => handed(page)).toEqual(['send 仮名']);
  await page.context().close();
});

/**
 * Opens the composer while the code of its rich text editor is held back. Call the returned function `load` to release
 * it.
 */
async function openBeforeEditor(state: string) {
  const page = await site.open({}, 'Empty');
  await page.goto('about:blank');
  let load = () => {};
  const asked = new Promise<void>((resolve) => {
    void page.route(/rich-prompt-editor.*\.js/, async (route) => {
      resolve();
      await new Promise<void>((release) => {
        load = release;
      });
      await route.continue();
    });
  });
  await page.goto(`${site.address}#${state}`);
  await asked;
  return { page, load };
}

it('text that is typed before the editor has loaded is kept', async () => {
  const { page, load } = await openBeforeEditor('Empty');
  await fieldOf(page).click();
  await page.keyboard.type('Early words');
  load();
  await page.locator('.prompt-markdown-editor').waitFor();
  await page.keyboard.type(' and more');
  await page.keyboard.press('Enter');
  await expect.poll(() => handed(page)).toEqual(['send Early words and more']);
  await page.context().close();
});

it('typed text is added to the end of a draft, both before and after the editor has loaded', async () => {
  const { page, load } = await openBeforeEditor('Blocked');
  await fieldOf(page).focus();
  await page.keyboard.type(', but');
  load();
  await page.locator('.prompt-markdown-editor').waitFor();
  await page.keyboard.type(' soon');
  await expect.poll(() => fieldOf(page).textContent()).toBe('Not yet, but soon');
  await page.context().close();
});

async function paste(page: Page, text: string): Promise<void> {
  await fieldOf(page).click();
  await page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', ${JSON.stringify(text)});
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.activeElement.dispatchEvent(event);
  }`);
}

const sentOf = (page: Page) => async () => (await handed(page)).map((text) => text.slice(5));

/** Types lines, with Shift+Enter between them. */
async function type(page: Page, ...lines: string[]): Promise<void> {
  for (const [place, line] of lines.entries()) {
    if (place > 0) await page.keyboard.press('Shift+Enter');
    await page.keyboard.type(line);
  }
}

it('Markdown syntax is sent unchanged, whether or not the editor supports it', async () => {
  const page = await openState('Empty');
  await fieldOf(page).click();
  const texts = [
    ['```yaml', '- a', '  # b', '', '```', 'Text'],
    ['```js a', '```'],
    ['> quoted', '> more', '', 'own words'],
    ['- one', '- two', '', 'Text'],
    ['1. one', '2. two', '1. three'],
    ['* a', '+ b', '--- ', '~~~ ', '  - c'],
    ['__a__ _b_ ` c ` **d** e', '`a``b`'],
    ['01. one', '24. December', '# ', 'text'],
  ];
  for (const text of texts) {
    await type(page, ...text);
    await page.keyboard.press('Enter');
    await expect.poll(() => fieldOf(page).textContent()).toBe('');
  }
  const sent = (await sentOf(page)()).map(removeMarkdownEscapes);
  expect(sent).toEqual([
    '```yaml\n- a\n  # b\n\n```\nText',
    '```js\na\n```',
    '> quoted\n> more\n\nown words',
    '- one\n- two\n\nText',
    '1. one\n2. two\n3. three',
    '* a\n+ b\n--- \n~~~ \n  - c',
    '__a__ _b_ ` c ` **d** e\n`a``b`',
    '01. one\n24. December\n# \ntext',
  ]);
  await page.context().close();
});

it('copying several lines of a draft produces the same Markdown as sending them', async () => {
  const page = await openState('Empty');
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await fieldOf(page).click();
  await type(page, 'one', 'two', '', '- **three**', '', 'four');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+x');
  const copied = 'one\ntwo\n\n- **three**\n\nfour';
  expect(await page.evaluate('navigator.clipboard.readText()')).toBe(copied);
  await page.keyboard.press('Control+v');
  await page.keyboard.press('Enter');
  await expect.poll(sentOf(page)).toEqual([copied]);

  await paste(page, 'Run `npm test` of [the plan](https://example.com/plan)');
  await page.keyboard.press('Shift+Home');
  await page.keyboard.press('Control+x');
  await page.keyboard.type('1. ');
  await page.keyboard.press('Control+v');
  await page.keyboard.press('Enter');
  const moved = '1. Run `npm test` of [the plan](<https://example.com/plan>)';
  await expect.poll(async () => (await sentOf(page)())[1]).toBe(moved);
  await page.context().close();
});

it('dropped text is handled like pasted text', async () => {
  const page = await openState('Empty');
  await fieldOf(page).click();
  await type(page, 'Look:', '');
  await page.evaluate(`{
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('text/plain', 'a\\tb\\n- c');
    dataTransfer.setData('text/html', '<table><td>a<td>b</table><ul><li>c</ul>');
    const line = document.activeElement.lastChild;
    const { x: clientX, y: clientY } = line.getBoundingClientRect();
    const place = { clientX, clientY, bubbles: true, cancelable: true };
    line.dispatchEvent(new DragEvent('drop', { dataTransfer, ...place }));
  }`);
  await page.keyboard.press('Enter');
  await expect.poll(sentOf(page)).toEqual(['Look:\na\tb\n- c']);
  await page.context().close();
});

it('list items can be moved within their list by cutting and pasting them', async () => {
  const page = await openState('Empty');
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  const press = async (...keys: string[]) => {
    for (const key of keys) {
      await page.keyboard.press(key);
      // On a busy computer, the editor may learn only in the next frame that the key has moved the selection.
      await page.evaluate('new Promise(requestAnimationFrame)');
    }
  };
  await fieldOf(page).click();
  await type(page, '- one', 'two', 'three', '');
  await paste(page, '- four\n  - five\n- six\n');
  await page.keyboard.type('!');
  // Cuts the second item of the list, and pastes it twice: at the end, and before the first item.
  // Clicks on the items, because some desktops have no key for the beginning or the end of a text.
  const clickItem = (text: string) => fieldOf(page).getByText(text, { exact: true }).click();
  await clickItem('two');
  await press('Home', 'Shift+ArrowDown', 'Control+x');
  await clickItem('six!');
  await press('End', 'ArrowDown', 'Control+v');
  await clickItem('one');
  await press('Home', 'Control+v', 'Enter');
  const moved = '- two\n- one\n- three\n- four\n  - five\n- six!\n- two';
  await expect.poll(sentOf(page)).toEqual([moved]);
  await page.context().close();
});

it("text that is typed before or after formatted text isn't formatted", async () => {
  const page = await openState('Empty');
  await fieldOf(page).click();
  await type(page, 'Use `a`');
  await page.keyboard.press('Home');
  await page.keyboard.press('End');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type(' now');
  await page.keyboard.press('Enter');
  await type(page, '**b**');
  await page.keyboard.press('Home');
  await page.keyboard.type('Not ');
  await page.keyboard.press('Enter');
  await expect.poll(sentOf(page)).toEqual(['Use `a` now', 'Not **b**']);
  await page.context().close();
});

it('text can be typed directly before and after a link', async () => {
  const page = await openState('Empty');
  await paste(page, 'See [the plan](https://example.com/plan)');
  for (const key of ['ArrowLeft', ' ', 'ArrowRight', '!', 'Enter']) await page.keyboard.press(key);
  const sent = 'See  [the plan](<https://example.com/plan>)!';
  await expect.poll(sentOf(page)).toEqual([sent]);
  await page.context().close();
});

it('each paragraph is aligned to the side on which its script begins', async () => {
  const page = await openState('Empty');
  const field = fieldOf(page);
  await field.click();
  await page.keyboard.insertText('תקן את `app.ts`.');
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.insertText('Thanks');
  const sides = await field.locator('p').evaluateAll((paragraphs) =>
    paragraphs.map((paragraph) => {
      const range = paragraph.ownerDocument.createRange();
      range.selectNodeContents(paragraph);
      const indent = range.getBoundingClientRect().left - paragraph.getBoundingClientRect().left;
      return indent > 1 ? 'right' : 'left';
    }),
  );
  expect(sides).toEqual(['right', 'left']);
  await page.context().close();
});

it('a long pasted text becomes a file, and a pasted link becomes a chip', async () => {
  const page = await openState('Empty');
  const heightOf = async () => (await fieldOf(page).boundingBox())?.height;
  const lineHeight = await heightOf();
  await paste(page, 'https://example.com/plan');
  await fieldOf(page).locator('.prompt-link-chip').waitFor();
  expect(await heightOf()).toBe(lineHeight);
  await page.keyboard.press('Backspace');
  await paste(page, 'See [the plan](https://example.com/plan) of <Draft>');
  expect(await fieldOf(page).locator('.prompt-link-chip').textContent()).toBe('the plan');
  await paste(page, 'x'.repeat(2000));
  await expect.poll(() => handed(page)).toEqual(['file Pasted text.txt']);
  await page.keyboard.press('Enter');
  await expect
    .poll(async () => (await handed(page)).at(-1))
    .toBe('send See [the plan](<https://example.com/plan>) of <Draft>');
  await page.context().close();
});

it.each(['light', 'dark'])(
  'the composer has no serious accessibility problem in the %s theme',
  async (theme) => {
    const page = await site.open({ reducedMotion: 'reduce' });
    if (theme === 'dark') await page.getByRole('button', { name: 'Switch to dark' }).click();
    await page.locator('.prompt-link-chip').first().waitFor();
    expect(await findSeriousAccessibilityProblems(page, 'section:has(.u-chat-input)')).toEqual([]);
    await page.context().close();
  },
);
