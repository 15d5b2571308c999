/**
 * Part of `npm run bench:chat`. Opens the log of a background task that prints 20 MB, and measures the longest time
 * that the window's main thread is blocked. Prints task-log-longest-block with two figures: the elapsed time and the
 * thread's CPU time.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { WAIT } from './eventually';
import { longestTask, medianOf, print } from './main-thread.mjs';
import { sendPrompt } from './send-prompt';
import { WorkingApplication } from './working-application';

const ROUNDS = 5;
const LINE = 'GET /articles/a-long-way-home.html 200 in 12 ms';

it('measures how long the window is blocked while it displays a log that grows quickly', async () => {
  const working = await WorkingApplication.start();
  onTestFinished(() => working.stop());
  const { page } = working;
  const chat = await working.newChat();
  await page.evaluate(`history.pushState(null, '', '/chat/${chat}')`);
  await page.evaluate(`dispatchEvent(new PopStateEvent('popstate'))`);
  await page.locator(`.chat-thread-scroll[data-conversation-id="${chat}"]`).waitFor(WAIT);
  await page.getByRole('button', { name: 'Open side panel' }).click(WAIT);
  const panel = page.locator('.right-rail__slot');
  await panel.getByRole('button', { name: /^Background Agents/ }).click();

  const rounds = [];
  for (let round = 0; round < ROUNDS; round++) {
    const start = `until [ -e go${round} ]; do sleep 0.05; done`;
    const flood = `yes '${LINE}' | head -c 20000000; echo; echo That was ${round}; sleep 60`;
    await sendPrompt(page, `start ${start}; ${flood}`);
    await panel.getByRole('button', { name: new RegExp(`go${round}.*Running`) }).click(WAIT);
    await panel.getByText('Waiting for output…').waitFor(WAIT);
    await page.getByRole('button', { name: 'Send message' }).waitFor(WAIT);
    const folder = await working.getChatFolder(chat);
    rounds.push(
      await longestTask(page, async () => {
        await writeFile(join(folder, `go${round}`), '');
        // Checks only the end of the log, and only at long intervals, because searching the whole page would distort
        // the measurement.
        const last = `document.querySelector('.activity-log')?.textContent.slice(-20)`;
        await vi.waitFor(
          async () => expect(await page.evaluate(last)).toContain(`That was ${round}`),
          { ...WAIT, interval: 250 },
        );
      }),
    );
    await panel.getByRole('button', { name: /^Stop / }).click();
    await panel.getByText('Stopped', { exact: true }).waitFor(WAIT);
    await panel.getByRole('button', { name: 'Back to background agents' }).click();
  }
  print('task-log-longest-block', medianOf(rounds));
});
