import { afterAll, beforeAll, expect, it } from 'vitest';
import { PASTED_TEXTS, TYPED_TEXTS } from '../app/renderer/composer/editor/sample-texts-fixture';
import { eventually, WAIT } from './eventually';
import { startPromptRecording, typeLines } from './recorded-prompts';
import { showChat } from './sidebar-steps';
import type { WorkingApplication } from './working-application';

let hearing: Awaited<ReturnType<typeof startPromptRecording>>;
let working: WorkingApplication;

beforeAll(async () => {
  hearing = await startPromptRecording();
  working = hearing.working;
});
afterAll(() => hearing.stop());

const field = () => hearing.field();
const heard = () => hearing.heard();
const openChat = () => hearing.openChat();
const send = () => hearing.send();

const paste = (text: string) =>
  working.page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', ${JSON.stringify(text)});
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.activeElement.dispatchEvent(event);
  }`);

const type = (text: string) => typeLines(working.page, text);

it.each([
  ['pasted', PASTED_TEXTS, paste],
  ['typed', TYPED_TEXTS, type],
] as const)('an agent receives text exactly as it was entered: %s', async (_, texts, put) => {
  await openChat();
  for (const text of Object.values(texts)) {
    await put(text);
    await send();
  }
  await eventually(() => expect(heard()).toHaveLength(Object.keys(texts).length));
  expect(heard()).toEqual(Object.values(texts));
});

it('the text of a prompt stays exactly the same when the prompt is saved as a draft, sent again, copied or opened for editing', async () => {
  const texts = [PASTED_TEXTS['Markdown itself'], TYPED_TEXTS['markup that is none']];
  const ids: string[] = [];
  for (const text of texts) {
    const { page } = working;
    const isHeard = (times: number) =>
      eventually(() => expect(heard()).toEqual(Array.from({ length: times }, () => text)));
    const id = await openChat();
    ids.push(id);
    await paste(text);
    await openChat();
    await showChat(page, id);
    await field().click(WAIT);
    await send();
    await isHeard(1);
    await page.keyboard.press('ArrowUp');
    await send();
    await isHeard(2);
    await page.getByRole('button', { name: 'Copy prompt' }).first().click(WAIT);
    await field().click(WAIT);
    await page.keyboard.press('Control+v');
    await send();
    await isHeard(3);
    await page.getByRole('button', { name: 'Edit prompt' }).first().click(WAIT);
    await page.getByRole('textbox', { name: 'Edit prompt' }).press('Control+Enter', WAIT);
    await isHeard(4);
    await field().click(WAIT);
    await paste(text);
  }
  await working.restart();
  for (const [place, id] of ids.entries()) {
    await showChat(working.page, id);
    await field().click(WAIT);
    await send();
    await eventually(() => expect(heard()).toEqual(Array.from({ length: 5 }, () => texts[place])));
  }
});

/** Copies a text to the clipboard, as another program would. */
const copy = (text: string) =>
  working.page.evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`);

const press = async (...keys: string[]) => {
  for (const key of keys) await working.page.keyboard.press(key);
};

it('pasted text and the text typed next to it are both sent unchanged', async () => {
  await openChat();
  const rows: [pasted: string, typed: string, sent: string][] = [
    ['fails with `no module`', ' since\ntoday', 'fails with `no module` since\ntoday'],
    ['it **never** *ends*', ' here', 'it **never** *ends* here'],
    ['npm ci\nnpm test\n', 'Why does this fail?', 'npm ci\nnpm test\nWhy does this fail?'],
    ['a\tb\nc\td\n', 'Sum it up', 'a\tb\nc\td\nSum it up'],
    ['```\nnpm ci\n```\n', 'Why?', '```\nnpm ci\n```\nWhy?'],
    ['- one\n- two\n', 'Both?', '- one\n- two\n\nBoth?'],
  ];
  for (const [pasted, typed] of rows) {
    await copy(pasted);
    await press('Control+v');
    await type(typed);
    await send();
  }
  const blocks = ['24. Dezember ist Abgabe', '> quoted', '# Title', '- item'];
  for (const block of blocks) {
    await copy(block);
    await press('Control+v', 'Control+a', 'Control+x', 'Control+v');
    await send();
  }
  const list = '- one\n- two';
  await type(list);
  await press('ArrowLeft', 'Control+Shift+Home', 'Control+x', 'Control+v');
  await send();
  await type('Am  ist Abgabe');
  await press('Home', 'ArrowRight', 'ArrowRight', 'ArrowRight');
  await copy('24. Dezember 2026\n');
  await press('Control+v');
  await send();
  const all = [
    ...rows.map(([, , sent]) => sent),
    ...blocks,
    list,
    'Am 24. Dezember 2026 ist Abgabe',
  ];
  await eventually(() => expect(heard()).toEqual(all));
});

it('a draft can be continued after the user has looked at another chat or at earlier prompts', async () => {
  const { page } = working;
  const id = await openChat();
  for (const begun of ['Here is the error:\n', '> quoted\n\n', '- one\n\n']) {
    await type(begun);
    await openChat();
    await showChat(page, id);
    await field().click(WAIT);
    await press('Control+End');
    await type('TypeError');
    await send();
  }
  const left = ['Here is the error:\nTypeError', '> quoted\n\nTypeError', '- one\n\nTypeError'];
  await eventually(() => expect(heard()).toEqual(left));

  await type('- one\n- two');
  await send();
  await type('Draft');
  await press('Home', 'ArrowUp');
  await eventually(async () => expect(await field().locator('li').count()).toBe(2));
  await press('ArrowDown', 'ArrowDown', 'ArrowDown');
  await eventually(async () => expect(await field().textContent()).toBe('Draft'));
  await send();
  await eventually(() => expect(heard()).toEqual([...left, '- one\n- two', 'Draft']));
});

it('a chat is not removed if the user sends a prompt while the removal can still be undone', async () => {
  const { page } = working;
  const id = await openChat();
  await type('First');
  await send();
  await eventually(() => expect(heard()).toEqual(['First']));
  const row = page.locator(`[data-conversation-id="${id}"] [aria-haspopup="menu"]`).first();
  await row.press('Enter', WAIT);
  await page.getByRole('menuitem', { name: 'Remove' }).click(WAIT);
  await page.getByRole('dialog').getByRole('button', { name: 'Remove' }).click(WAIT);
  // The message with the undo button stays open while the pointer is over it.
  await page.locator('[data-sonner-toast]').hover(WAIT);
  await field().focus();
  await type('Second');
  await send();
  await eventually(() => expect(heard()).toEqual(['First', 'Second']));
  await page.mouse.move(0, 0);
  await page.getByText('An agent has started working in the meantime').waitFor(WAIT);
  expect(await working.ask('GET', `/chat/conversations/${id}`)).toMatchObject({ status: 'active' });
});
