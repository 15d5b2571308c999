// Prints two measurements in milliseconds, each as the median of several rounds. `settings-open` is the time from the
// first click on "Settings" in a chat with 1,000 turns until the page is painted. `archived-longest-block` is the
// longest time that the window's main thread was blocked while 2,000 archived chats were loaded, displayed, scrolled
// and restored. Each line shows the elapsed time, followed by the CPU time of the page's main thread.
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, it } from 'vitest';
import { addTurns } from './long-chat';
import { longestTask, medianOf, print, timeBetween } from './main-thread.mjs';
import { prepareWindowPage } from './window-page';

const TURNS = 1000;
const ARCHIVED = 2000;
const ROUNDS = 5;
const ARCHIVED_ROUNDS = 3;
const REQUESTS_AT_A_TIME = 16;
const DESK = 'desk-runtime';
const ANSWER = 'The queue needs a store of its own, saved with every change. '.repeat(8);

const window = await prepareWindowPage();
const { page, call } = window;

async function createLongChat() {
  const chat = await window.createProjectChat(DESK);
  const runtime = await window.linkRuntime(DESK);
  await addTurns(call, runtime, chat, { count: TURNS, answer: ANSWER });
  return chat;
}

/** Records when the next click happens, and when the heading of a section is painted. Runs in the page. */
function watchSettings() {
  const mark = () => performance.mark('clicked');
  document.addEventListener('click', mark, { once: true, capture: true });
  globalThis.painted = new Promise((resolve) => {
    const look = () => {
      if (!document.querySelector('.settings__column:not([hidden]) h1')) {
        requestAnimationFrame(look);
        return;
      }
      // The page posts a message to itself on this channel. The message arrives after the current frame has been
      // painted.
      const afterPaint = new MessageChannel();
      afterPaint.port1.onmessage = () => resolve(performance.mark('painted').name);
      afterPaint.port2.postMessage(null);
    };
    requestAnimationFrame(look);
  });
}

const openAccountMenu = () => page.getByRole('button', { name: 'Account menu' }).click();
const chooseSettings = () => page.getByRole('menuitem', { name: 'Settings' }).click();

async function measureOpening(chat) {
  await window.open(`/chat/${chat}`);
  await page
    .getByText(`Prompt ${TURNS - 1}`, { exact: true })
    .first()
    .waitFor();
  // Waits until the window has finished loading, which isn't part of the measurement.
  await delay(1500);
  await openAccountMenu();
  await page.evaluate(watchSettings);
  return timeBetween(page, 'clicked', 'painted', async () => {
    await chooseSettings();
    await page.evaluate('painted');
  });
}

async function repeat(items, work) {
  const waiting = items.values();
  const worker = async () => {
    for (const item of waiting) await work(item);
  };
  await Promise.all(Array.from({ length: REQUESTS_AT_A_TIME }, worker));
}

async function bringAllBack() {
  await page.getByRole('button', { name: 'Archived chats' }).click();
  const restore = page.getByRole('button', { name: 'Unarchive all chats in Attic' });
  await restore.and(page.locator(':enabled')).waitFor();
  await page.getByRole('button', { name: 'Expand Attic' }).click();
  await page.getByRole('list').last().hover();
  for (let step = 0; step < 60; step++) {
    await page.mouse.wheel(0, 300);
    await delay(16);
  }
  await restore.click();
  await page.getByText(`${ARCHIVED} chats unarchived.`).waitFor({ timeout: 300_000 });
  await delay(500);
}

afterAll(() => window.close());

it('measures how fast the settings open and many archived chats are displayed', async () => {
  const chat = await createLongChat();
  const opened = [];
  for (let round = 0; round < ROUNDS; round++) opened.push(await measureOpening(chat));
  print('settings-open', medianOf(opened));

  const { id: project_id } = await call('POST', '/projects', { name: 'Attic' });
  const archived = [];
  await repeat(Array.from({ length: ARCHIVED }), async () => {
    archived.push((await call('POST', '/chat/conversations', { project_id })).id);
  });
  const blocks = [];
  for (let round = 0; round < ARCHIVED_ROUNDS; round++) {
    await repeat(archived, (id) =>
      call('PATCH', `/chat/conversations/${id}`, { status: 'archived' }),
    );
    await window.open(`/chat/${chat}`);
    await openAccountMenu();
    await chooseSettings();
    await delay(1500);
    blocks.push(await longestTask(page, bringAllBack));
  }
  print('archived-longest-block', medianOf(blocks));
});
