import { afterAll, beforeAll, expect, it } from 'vitest';
import { eventually } from './eventually';
import { prepareWindowPage, type WindowPage } from './window-page';

const DESK = 'desk-runtime';
const DRAFT = 'Half a thought, and';

let window: WindowPage;
let runtime: Awaited<ReturnType<WindowPage['linkRuntime']>>;
let chats: string[];

const field = () => window.page.getByRole('textbox', { name: 'Message' });
const shows = (text: string) =>
  eventually(async () => expect(await field().textContent()).toBe(text));

beforeAll(async () => {
  window = await prepareWindowPage();
  chats = [await window.createProjectChat(DESK), await window.createProjectChat(DESK)];
  runtime = await window.linkRuntime(DESK);
  await window.open(`/chat/${chats[0]}`);
});
afterAll(async () => {
  runtime.close();
  await window.close();
});

it('keeps a draft whose last word was typed as the page closed, or the chat changed', async () => {
  const { page } = window;
  await page.locator('.prompt-markdown-editor').waitFor();
  await field().click();
  await page.keyboard.type(DRAFT);
  await page.reload();
  await shows(DRAFT);

  await field().press('Control+End');
  await page.keyboard.type(' more');
  await page.evaluate(`
    history.pushState(null, '', '/chat/${chats[1]}');
    dispatchEvent(new PopStateEvent('popstate'));
  `);
  await shows('');
  await page.goBack();
  await shows(`${DRAFT} more`);
});
