// Part of `npm run bench:chat`. Prints the medians of several rounds in milliseconds, in a chat with 1,000 turns whose
// last one is running:
// - typing-longest-frame: the longest time that the window's main thread was blocked while words are added to a prompt
//   of 20,000 characters
// - draft-switch: the time from clicking another chat until its draft is painted in the editor
//
// Each line shows the elapsed time, followed by the CPU time of the page's main thread.
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, it } from 'vitest';
import { addTurns } from './long-chat';
import { longestTask, medianOf, print, timeBetween } from './main-thread.mjs';
import { prepareWindowPage } from './window-page';

const TURNS = 1000;
const ROUNDS = 15;
const DESK = 'desk-runtime';
const ANSWER = 'The queue needs a store of its own, saved with every change. '.repeat(8);
const SENTENCE = 'Keep what was written in this queue until the service has taken it. ';
const LONG_PROMPT = `${SENTENCE.repeat(6).trim()}\n\n`.repeat(50).slice(0, 20_000);
const OTHER_DRAFT = 'A question for the other chat';

const window = await prepareWindowPage();
const { page, call } = window;

/** Records when the next click happens, and when the draft that begins with this text is painted. Runs in the page. */
function watchDraft(begin) {
  document.addEventListener('click', () => performance.mark('clicked'), {
    once: true,
    capture: true,
  });
  globalThis.painted = new Promise((resolve) => {
    const look = () => {
      const field = document.querySelector('[role="textbox"][aria-label="Message"]');
      if (!field?.textContent.startsWith(begin)) {
        requestAnimationFrame(look);
        return;
      }
      const afterPaint = new MessageChannel();
      afterPaint.port1.onmessage = () => resolve(performance.mark('painted').name);
      afterPaint.port2.postMessage(null);
    };
    look();
  });
}

afterAll(() => window.close());

it('measures the delay when typing and switching drafts in a long chat', async () => {
  const chat = await window.createProjectChat(DESK);
  const runtime = await window.linkRuntime(DESK);
  await addTurns(call, runtime, chat, { count: TURNS - 1, answer: ANSWER });
  const command = { command_id: 'running', kind: 'send', content: 'Go on' };
  await call('POST', `/agents/conversation-actors/${chat}/commands`, { command });
  runtime.report(chat, command.command_id, 1, 'streaming', ANSWER);
  await window.open(`/chat/${chat}`);
  const field = page.getByRole('textbox', { name: 'Message' });
  await page.locator('.prompt-markdown-editor[aria-disabled="false"]').waitFor();

  await field.fill(LONG_PROMPT);
  const typed = [];
  for (let round = 0; round < ROUNDS; round++) {
    const addWords = async () => {
      await page.keyboard.type('and more ', { delay: 30 });
      await delay(400);
    };
    typed.push(await longestTask(page, addWords));
  }
  print('typing-longest-frame', medianOf(typed));

  await call('PATCH', `/chat/conversations/${chat}`, { title: 'Long chat' });
  const other = await window.createProjectChat(DESK);
  await call('PATCH', `/chat/conversations/${other}`, { title: 'Other chat' });
  const rowOf = (title) => page.getByRole('button', { name: title });
  await rowOf('Other chat').click();
  await page.waitForURL(`**/${other}`);
  await field.fill(OTHER_DRAFT);
  const switched = [];
  for (let round = 0; round < ROUNDS; round++) {
    const [title, begin] = round % 2 ? ['Other chat', OTHER_DRAFT] : ['Long chat', SENTENCE];
    // Gives the page time to load the chat's messages.
    await delay(500);
    await page.evaluate(watchDraft, begin);
    const openChat = async () => {
      await rowOf(title).click();
      await page.evaluate('painted');
    };
    switched.push(await timeBetween(page, 'clicked', 'painted', openChat));
  }
  print('draft-switch', medianOf(switched));
  runtime.close();
});
