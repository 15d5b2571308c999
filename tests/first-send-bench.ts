/**
 * Part of `npm run bench:chat`. Measures the time from pressing Enter in a new chat until the agent runtime receives
 * the prompt. Prints first-send-ratio: how many times longer this takes if the realtime channel doesn't respond.
 */
import { it, onTestFinished, vi } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { WAIT } from './eventually';
import { median } from './large-project';
import { recordPromptArrivals } from './watch-prompts';
import { WorkingApplication } from './working-application';

const ROUNDS = 9;

it('measures how long it takes to send the first prompt of a new chat', async () => {
  const { environment, arrivals } = await recordPromptArrivals();
  const working = await WorkingApplication.start(makeRepository, environment);
  onTestFinished(() => working.stop());

  async function sendFirstPrompt(): Promise<number> {
    const { page } = working;
    const before = (await arrivals()).length;
    await page.getByRole('button', { name: 'New chat inside this project' }).click(WAIT);
    await page.getByText('What you want to build on').waitFor(WAIT);
    const field = page.getByRole('textbox', { name: 'Message' });
    await field.fill('Hello', WAIT);
    await page.getByRole('button', { name: 'Send message', disabled: false }).waitFor(WAIT);
    await page.evaluate(`document.addEventListener(
      'keydown', () => { globalThis.pressedAt = Date.now(); }, { once: true, capture: true },
    )`);
    await field.press('Enter');
    const arrivedAt = await vi.waitFor(async () => {
      const arrival = (await arrivals())[before];
      if (!arrival) throw new Error('The prompt has not arrived.');
      return arrival.at;
    }, WAIT);
    const pressedAt = await page.evaluate<number>('pressedAt');
    await page.waitForURL('**/chat/*', WAIT);
    return arrivedAt - pressedAt;
  }

  async function measure(): Promise<number> {
    // Sends a first prompt that isn't measured, because it includes work that is only done once.
    await sendFirstPrompt();
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) times.push(await sendFirstPrompt());
    return median(times);
  }

  const answered = await measure();
  await working.cloud.addFault({
    kind: 'late',
    milliseconds: 3_600_000,
    path: '/auth/centrifugo-token',
  });
  await working.application.stop();
  await working.restart();
  const silent = await measure();
  process.stdout.write(`first-send-ratio\t${(silent / answered).toFixed(2)}\tx\n`);
});
