// Prints the longest task of the window's main thread, in milliseconds, while a tab is dragged and a
// dialog opens: the median of several rounds, each with its own longest.
import { join } from 'node:path';
import { runnerImport } from 'vite';

const rounds = 7;

async function dragTab(page) {
  const tab = await page.getByRole('tab', { name: 'Checkout' }).boundingBox();
  await page.mouse.move(tab.x + 20, tab.y + 10);
  await page.mouse.down();
  await page.mouse.move(tab.x + 500, tab.y + 10, { steps: 60 });
  await page.mouse.up();
  await page.waitForTimeout(300);
}

async function openDialog(page) {
  await page.getByRole('button', { name: 'Add API key…' }).click();
  await page.waitForTimeout(400);
}

async function longestTask(page, act) {
  const browser = page.context().browser();
  await browser.startTracing(page, {
    categories: ['disabled-by-default-devtools.timeline', 'devtools.timeline'],
  });
  await act();
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString());
  // The thread that hears the input is the page's main one.
  const { pid, tid } = traceEvents.find(({ name }) => name === 'EventDispatch');
  const tasks = traceEvents.filter(
    (event) => event.name === 'RunTask' && event.pid === pid && event.tid === tid,
  );
  return Math.max(...tasks.map(({ dur = 0 }) => dur / 1000));
}

const { module } = await runnerImport(join(import.meta.dirname, 'kit-page.ts'));
const kit = await module.serveKitPage();
try {
  const page = await kit.open();
  await page.getByRole('tablist', { name: 'Open projects' }).scrollIntoViewIfNeeded();
  await page.waitForTimeout(500);
  const longest = [];
  for (let round = 0; round < rounds; round += 1) {
    longest.push(
      await longestTask(page, async () => {
        await dragTab(page);
        await openDialog(page);
      }),
    );
    await page.keyboard.press('Escape');
    await page.waitForTimeout(300);
  }
  const median = longest.toSorted((a, b) => a - b)[Math.floor(rounds / 2)];
  console.log(`longest-task\t${median.toFixed(1)}\tms`);
} finally {
  await kit.close();
}
