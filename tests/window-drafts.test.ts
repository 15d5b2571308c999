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

it('keeps what is typed after the click on “New chat” for the new chat, however late that is drawn', async () => {
  const { page } = window;
  await window.open(`/chat/${chats[1]}`);
  await field().click();
  await page.keyboard.type('Former');
  // What the window draws later, it begins with a message to itself: these wait here.
  await page.evaluate(`
    const { postMessage } = MessagePort.prototype;
    const held = [];
    MessagePort.prototype.postMessage = function (...message) { held.push([this, message]); };
    globalThis.drawOn = () => {
      MessagePort.prototype.postMessage = postMessage;
      for (const [port, message] of held) port.postMessage(...message);
    };
  `);
  await page.getByRole('button', { name: 'New chat inside this project' }).click();
  await page.waitForURL((url) => !url.pathname.includes(chats[1] ?? ''));
  const former = page.locator('.prompt-markdown-editor');
  expect(await former.textContent()).toBe('Former');
  await former.click({ force: true });
  await page.keyboard.type('For the new chat');
  await page.keyboard.press('Enter');
  expect(await former.textContent()).toBe('Former');

  await page.evaluate('drawOn()');
  await shows('For the new chat');
  await page.keyboard.type(', too');
  await shows('For the new chat, too');
  await page.goBack();
  await shows('Former');
  expect(await window.heldPrompts(chats[1] ?? '')).toEqual([]);
});
