import { afterAll, beforeAll, expect, it } from 'vitest';
import { prepareWindowPage, type WindowPage } from './window-page';

const DESK = 'desk-runtime';
let window: WindowPage;

beforeAll(async () => {
  window = await prepareWindowPage();
});
afterAll(() => window.close());

it('a link with an absolute path opens the file if the chat runs on another computer', async () => {
  const { page } = window;
  const chat = await window.createProjectChat(DESK);
  const runtime = await window.linkRuntime(DESK);
  const command = { command_id: 'link', kind: 'send', content: 'Where is the cart?' };
  await window.call('POST', `/agents/conversation-actors/${chat}/commands`, { command });
  runtime.report(chat, 'link', 1, 'completed', 'In [this file](/shop/src/cart.ts:3).');
  await runtime.next('turn.stored');
  runtime.close();

  await window.open(`/chat/${chat}`);
  const requested = page.waitForRequest((request) =>
    Boolean(request.postData()?.includes('project.file')),
  );
  await page.getByRole('link', { name: 'this file' }).click();
  expect((await requested).postData()).toContain('"src/cart.ts"');
});
