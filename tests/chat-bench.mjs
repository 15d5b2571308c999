// Prints, for a chat of 1,000 turns that the user has read from its beginning, the medians of several
// rounds in milliseconds:
// - send-to-row: from the click on "Send" until one's own message is painted;
// - follow-longest-task: for how long the window's main thread was busy at a stretch while an answer
//   changed 200 times a second.
// The second figures leave out the time in which the machine was busy with other programs.
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { runnerImport } from 'vite';
import { build } from '../scripts/build.mjs';
import { longestTask, medianOf, print, timeBetween } from './main-thread.mjs';

const TURNS = 1000;
const ROUNDS = 15;
const CHANGES_PER_SECOND = 200;
const DESK = 'desk-runtime';
const ANSWER = 'The queue needs a store of its own, saved with every change. '.repeat(8);

await build(['proto', 'window']);
const { module } = await runnerImport(join(import.meta.dirname, 'window-page.ts'));
const window = await module.prepareWindowPage();
const { page, call } = window;

/** Runs in the page: marks the next click, and when the message that it sends can be seen. */
function watchNextPrompt() {
  const mark = () => performance.mark('clicked');
  document.addEventListener('click', mark, { once: true, capture: true });
  const count = () => document.querySelectorAll('.chat-user-message').length;
  const before = count();
  globalThis.painted = new Promise((resolve) => {
    const observer = new MutationObserver(() => {
      if (count() === before) return;
      observer.disconnect();
      requestAnimationFrame(() => {
        const afterPaint = new MessageChannel();
        afterPaint.port1.onmessage = () => resolve(performance.mark('painted').name);
        afterPaint.port2.postMessage(null);
      });
    });
    observer.observe(document.querySelector('.chat-thread'), { childList: true, subtree: true });
  });
}

try {
  const chat = await window.createProjectChat(DESK);
  const runtime = await window.linkRuntime(DESK);
  const nextTurn = async () => (await runtime.next('turn.start')).command.command_id;
  for (let turn = 0; turn < TURNS; turn++) {
    await call('POST', `/agents/conversation-actors/${chat}/commands`, {
      command: { command_id: `turn-${turn}`, kind: 'send', content: `Prompt ${turn}` },
    });
    runtime.report(chat, `turn-${turn}`, 1, 'completed', ANSWER);
    await runtime.next('turn.stored');
  }
  runtime.received.length = 0;
  await window.open(`/chat/${chat}`);
  await page.getByText(`Prompt ${TURNS - 1}`, { exact: true }).waitFor();
  const earlier = page.getByRole('button', { name: 'Earlier messages' });
  while (await earlier.isVisible()) {
    await earlier.click();
    await delay(50);
  }
  const shown = await page.locator('.chat-user-message').count();
  if (shown < TURNS) throw new Error(`Only ${shown} turns are shown.`);

  const field = page.getByRole('textbox', { name: 'Message' });
  const sent = [];
  for (let round = 0; round < ROUNDS; round++) {
    await field.fill(`Message ${round}`);
    await page.evaluate(watchNextPrompt);
    const send = async () => {
      await page.getByRole('button', { name: 'Send', exact: true }).click();
      await page.evaluate('painted');
    };
    sent.push(await timeBetween(page, 'clicked', 'painted', send));
    runtime.report(chat, await nextTurn(), 1, 'completed', ANSWER);
    await page.getByRole('button', { name: 'Send', exact: true }).waitFor();
  }
  print('send-to-row', medianOf(sent));

  await field.fill('Now write a long answer');
  await field.press('Enter');
  const command = await nextTurn();
  let revision = 0;
  let answer = '';
  const followForASecond = async () => {
    const begun = performance.now();
    for (let change = 1; change <= CHANGES_PER_SECOND; change++) {
      revision++;
      answer += revision % 60 === 0 ? 'word.\n\n' : 'word ';
      runtime.report(chat, command, revision, 'streaming', answer);
      const due = begun + (change * 1000) / CHANGES_PER_SECOND;
      if (due > performance.now()) await delay(due - performance.now());
    }
  };
  const followed = [];
  for (let round = 0; round < ROUNDS; round++) {
    followed.push(await longestTask(page, followForASecond));
  }
  print('follow-longest-task', medianOf(followed));
  runtime.close();
} finally {
  await window.close();
}
