// Measures how fast the page displays a chat with 1,000 turns. Prints medians in milliseconds: the elapsed time,
// followed by the CPU time of the page's main thread.
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, it } from 'vitest';
import { ANSWER, addTurns } from './long-chat';
import { longestFrame, longestTask, medianOf, print, timeBetween } from './main-thread.mjs';
import { prepareWindowPage } from './window-page';

const TURNS = 1000;
const ROUNDS = 9;
/**
 * One change every 1000 / 200 = 5 ms, which is several per frame on a 60 Hz display.
 */
const CHANGES_PER_SECOND = 200;
const DESK = 'desk-runtime';

const window = await prepareWindowPage();
const { page, call } = window;

/**
 * Runs in the page, so it can use only its argument and the page's globals. It compares the last
 * matching element by identity, which works both for a chat that opens and for a row that is
 * appended. The promise goes into a global instead of being returned, because `evaluate` would
 * otherwise wait for it before anything has been clicked.
 */
function watchNext(selector) {
  const mark = () => performance.mark('clicked');
  document.addEventListener('click', mark, { once: true, capture: true });
  const last = () => [...document.querySelectorAll(selector)].at(-1);
  const before = last();
  globalThis.painted = new Promise((resolve) => {
    const observer = new MutationObserver(() => {
      if (last() === before) return;
      observer.disconnect();
      // An animation frame callback runs before its frame is painted. The message sent from it is
      // handled in a later task, so the mark normally includes layout and painting.
      requestAnimationFrame(() => {
        const afterPaint = new MessageChannel();
        afterPaint.port1.onmessage = () => resolve(performance.mark('painted').name);
        afterPaint.port2.postMessage(null);
      });
    });
    const changes = { childList: true, subtree: true, attributes: true };
    // `ROW` can begin to match when only this attribute changes, without any new element.
    observer.observe(document.body, { ...changes, attributeFilter: ['data-viewport-ready'] });
  });
}

const ROW = '[data-viewport-ready="true"] .chat-message-row--user';

/**
 * The watcher must be installed before the click, or it would miss the start mark and take the new
 * row for the old one.
 */
async function measureFrom(locator, selector) {
  await page.evaluate(watchNext, selector);
  return timeBetween(page, 'clicked', 'painted', async () => {
    await locator.click();
    await page.evaluate('painted');
  });
}

/**
 * Highlights don't change any elements, so a mutation observer wouldn't notice them. This looks
 * for the active one in every frame instead. The find bar must already be open, because its input
 * gets the listener that marks the start.
 */
function watchFinding() {
  const input = document.querySelector('.chat-find-bar input');
  input.addEventListener('input', () => performance.mark('typed'), { once: true });
  globalThis.painted = new Promise((resolve) => {
    const afterFrame = () => {
      if (!CSS.highlights.get('chat-find-active')) return requestAnimationFrame(afterFrame);
      const afterPaint = new MessageChannel();
      afterPaint.port1.onmessage = () => resolve(performance.mark('found').name);
      afterPaint.port2.postMessage(null);
    };
    afterFrame();
  });
}

afterAll(() => window.close());

it('measures how fast a long chat can be opened, searched, scrolled and continued', async () => {
  const chat = await window.createProjectChat(DESK);
  const runtime = await window.linkRuntime(DESK);
  const nextTurn = async () => (await runtime.next('turn.start')).command.command_id;
  await addTurns(call, runtime, chat, { count: TURNS });
  // Empties the list in place, to drop what was received while the turns were added.
  runtime.received.length = 0;
  await call('PATCH', `/chat/conversations/${chat}`, { title: 'A thousand turns' });

  const sidebar = page.getByRole('complementary').first();
  const opened = [];
  for (let round = 0; round < ROUNDS; round++) {
    await window.open();
    const row = sidebar.getByText('A thousand turns').first();
    await row.waitFor();
    // Waits until the window has finished loading, which isn't part of the measurement.
    await delay(1500);
    // Only this step is timed. The wait for the last prompt, number 999 as counting starts at 0,
    // comes afterwards.
    opened.push(await measureFrom(row, ROW));
    await page
      .getByText(`Prompt ${TURNS - 1}`, { exact: true })
      .first()
      .waitFor();
  }
  print('open-1000-turns', medianOf(opened));

  const found = [];
  const blocks = [];
  // Even rounds measure the elapsed time and odd ones the longest task, so each gets 9 of the 18
  // rounds. Every round loads the page again, which also removes the previous highlight.
  for (let round = 0; round < 2 * ROUNDS; round++) {
    await window.open(`/chat/${chat}`);
    await page.locator(ROW).first().waitFor();
    await delay(1500);
    await page.keyboard.press('Control+f');
    const sought = page.getByPlaceholder('Find in chat');
    await sought.waitFor();
    await page.evaluate(watchFinding);
    const findFirstPrompt = async () => {
      await sought.fill('Prompt 0');
      await page.evaluate('painted');
    };
    if (round % 2 > 0) blocks.push(await longestTask(page, findFirstPrompt));
    else found.push(await timeBetween(page, 'typed', 'found', findFirstPrompt));
  }
  print('find-in-1000-turns', medianOf(found));
  print('find-longest-block', medianOf(blocks));
  await window.open(`/chat/${chat}`);
  await page.locator(ROW).first().waitFor();

  const scroller = page.getByRole('region', { name: 'Conversation' });
  // Wheel events go to whatever is under the pointer.
  await scroller.hover();
  const first = page.getByText('Prompt 0', { exact: true });
  const scrolled = [];
  // Each measurement scrolls up by at most 120 * 500 = 60,000 pixels. Their number depends on the
  // height of the chat.
  while (!(await first.isVisible())) {
    scrolled.push(
      await longestTask(page, async () => {
        for (let frame = 0; frame < 120; frame++) {
          await page.mouse.wheel(0, -500);
          await delay(16);
        }
      }),
    );
  }
  print('scroll-longest-block', medianOf(scrolled));
  await page.getByRole('button', { name: 'Scroll to bottom' }).click();
  await scroller.getByText(`Prompt ${TURNS - 1}`, { exact: true }).waitFor();

  const field = page.getByRole('textbox', { name: 'Message' });
  const send = page.getByRole('button', { name: 'Send message' });
  const sent = [];
  for (let round = 0; round < ROUNDS; round++) {
    await field.fill(`Message ${round}`);
    sent.push(await measureFrom(send, ROW));
    // Completes the turn and waits for the send button before the next round, so that each message
    // starts a turn of its own.
    runtime.report(chat, await nextTurn(), 1, 'completed', ANSWER);
    await send.waitFor();
  }
  print('send-to-row', medianOf(sent));

  await field.fill('Now write a long answer');
  await field.press('Enter');
  const command = await nextTurn();
  let revision = 0;
  let answer = '';
  // The revision and the text live outside this function, so each round continues the same answer,
  // and later rounds display a longer one. Every report contains the whole text so far.
  const followForASecond = async () => {
    const begun = performance.now();
    for (let change = 1; change <= CHANGES_PER_SECOND; change++) {
      revision++;
      // Revisions 60, 120 and 180 only end a paragraph, and revision 240 also inserts the sample
      // answer.
      answer +=
        revision % 60 === 0 ? `word.\n\n${revision % 240 === 0 ? ANSWER : ''}\n\n` : 'word ';
      runtime.report(chat, command, revision, 'streaming', answer);
      // Calculated from the start of the second, so delays don't add up: change 50 is due after
      // 250 ms. Changes that are late are sent without a pause.
      const due = begun + (change * 1000) / CHANGES_PER_SECOND;
      if (due > performance.now()) await delay(due - performance.now());
    }
  };
  const followed = [];
  for (let round = 0; round < ROUNDS; round++) {
    followed.push(await longestFrame(page, followForASecond));
  }
  print('stream-longest-frame', medianOf(followed));
  runtime.close();
});
