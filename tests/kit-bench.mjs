// Measures the window's main thread while a tab is dragged and a dialog opens. Finds the longest task in each of
// several rounds, and prints the median of these durations in milliseconds.
import { setTimeout } from 'node:timers/promises';
import { afterAll, it } from 'vitest';
import { serveKitPage } from './sample-page-browser';

const rounds = 7;

async function placeOf(locator) {
  const box = await locator.boundingBox();
  return { x: box.x + 20, y: box.y + box.height / 2 };
}

async function dragTabAndOpenDialog({ mouse }, tab, button) {
  await mouse.move(tab.x, tab.y);
  await mouse.down();
  await mouse.move(tab.x + 500, tab.y, { steps: 60 });
  await mouse.up();
  await setTimeout(300);
  await mouse.click(button.x, button.y);
  await setTimeout(400);
}

async function longestTask(page, act) {
  const browser = page.context().browser();
  // Records only the tasks of the browser's threads. A more detailed trace would slow down the thread that is measured.
  await browser.startTracing(page, { categories: ['toplevel', '__metadata'] });
  await act();
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString());
  const main = traceEvents.find(
    ({ name, args }) => name === 'thread_name' && args.name === 'CrRendererMain',
  );
  const tasks = traceEvents.filter(({ pid, tid }) => pid === main.pid && tid === main.tid);
  // Returns the processor time of the longest task. It excludes the time in which other programs used the processor.
  return Math.max(...tasks.map(({ tdur = 0 }) => tdur / 1000));
}

const kit = await serveKitPage();
afterAll(() => kit.close());

it('measures how long the window is blocked while a tab is dragged and a dialog opens', async () => {
  const page = await kit.browser.newPage({ viewport: { width: 1200, height: 800 } });
  await page.goto(kit.address);
  await page.getByRole('tablist', { name: 'Open projects' }).scrollIntoViewIfNeeded();
  await page.getByRole('button', { name: 'Add API key…' }).scrollIntoViewIfNeeded();
  await setTimeout(500);
  const longest = [];
  for (let round = 0; round < rounds; round += 1) {
    const tab = await placeOf(page.getByRole('tab', { name: 'Checkout' }));
    const button = await placeOf(page.getByRole('button', { name: 'Add API key…' }));
    longest.push(await longestTask(page, () => dragTabAndOpenDialog(page, tab, button)));
    await page.getByRole('dialog').waitFor();
    await page.keyboard.press('Escape');
    await setTimeout(300);
  }
  const median = longest.toSorted((a, b) => a - b)[Math.floor(rounds / 2)];
  process.stdout.write(`longest-task\t${median.toFixed(1)}\tms\n`);
});
