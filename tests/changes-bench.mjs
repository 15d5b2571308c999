// Measures how fast the page displays large changes. Prints medians in milliseconds: the elapsed time, followed by the
// CPU time of the page's main thread.
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, it } from 'vitest';
import { longestFrame, longestTask, medianOf, print, timeBetween } from './main-thread.mjs';
import { serveChangesPage } from './sample-page-browser';

const ROUNDS = 7;
const SURFACE = '.diff-files';
/** The height of a row in the list of changed files. */
const ROW_HEIGHT = 44;

const changes = await serveChangesPage();

async function open(hash, shown = '.code-word') {
  const page = await changes.browser.newPage({ viewport: { width: 1000, height: 900 } });
  await page.goto(`${changes.address}#${hash}`);
  await page.locator(shown).first().waitFor();
  return page;
}

const inRounds = async (round) => {
  const results = [];
  for (let index = 0; index < ROUNDS; index++) results.push(await round(index));
  return medianOf(results);
};

/** Scrolls through an element in 90 frames. Runs in the page. */
async function dragThrough(selector) {
  const surface = document.querySelector(selector);
  const step = surface.scrollHeight / 90;
  for (let frame = 0; frame < 90; frame++) {
    surface.scrollTop = frame * step;
    await new Promise(requestAnimationFrame);
  }
}

/** Records when the next click happens, and when the diff of another file is painted. Runs in the page. */
function watchNextDiff() {
  const diff = document.querySelector('.changes__diff');
  const lines = () => diff.querySelector('.diff-column__scroller')?.getAttribute('aria-label');
  const before = lines();
  document.addEventListener('click', () => performance.mark('clicked'), {
    once: true,
    capture: true,
  });
  globalThis.painted = new Promise((resolve) => {
    const observer = new MutationObserver(() => {
      if (!lines() || lines() === before) return;
      observer.disconnect();
      requestAnimationFrame(() => {
        const afterPaint = new MessageChannel();
        afterPaint.port1.onmessage = () => resolve(performance.mark('painted').name);
        afterPaint.port2.postMessage(null);
      });
    });
    observer.observe(diff, { childList: true, subtree: true });
  });
}

afterAll(() => changes.close());

it('measures how fast long diffs and many changed files are displayed', async () => {
  const long = await open('long');
  for (const view of ['unified', 'split']) {
    const frames = await inRounds(() =>
      longestFrame(long, () => long.evaluate(dragThrough, SURFACE)),
    );
    print(view === 'unified' ? 'scroll-longest-frame' : 'scroll-longest-frame-split', frames);
    await long.evaluate((selector) => document.querySelector(selector).scrollTo(0, 0), SURFACE);
    if (view === 'unified') {
      await long.getByRole('button', { name: 'Switch to split view' }).click();
      await delay(500);
    }
  }
  await long.close();

  const many = await open('many');
  const refreshes = await inRounds(() =>
    longestTask(many, async () => {
      for (let change = 0; change < 20; change++) {
        await many.evaluate('write("src/part-002.ts", ["export const more = 1;"])');
        await delay(100);
      }
    }),
  );
  print('refresh-longest-task', refreshes);

  await many.getByRole('button', { name: 'Show changes' }).click();
  await many.locator('.changes__diff .code-word').first().waitFor();
  const opened = await inRounds(async (round) => {
    const top = (20 + round * 10) * ROW_HEIGHT;
    await many.locator('.changed-files').evaluate((list, to) => list.scrollTo(0, to), top);
    const file = many.locator(`.changed-file[style*="top: ${top}px"]`);
    await file.waitFor();
    await many.evaluate(watchNextDiff);
    return timeBetween(many, 'clicked', 'painted', async () => {
      await file.click();
      await many.evaluate('painted');
    });
  });
  print('open-to-diff', opened);
  await many.close();

  const request = await open('request', '.request-row');
  const requests = await inRounds(async () => {
    const busy = await longestTask(request, async () => {
      await request.getByRole('button', { name: /PR #231/ }).click();
      await request.getByRole('tab', { name: /^Files changed/ }).click();
      // Finds the last file by its position, because a search by its name would take longer than displaying the file.
      await request.locator('.diff-viewer__file:nth-child(1000)').waitFor({ state: 'attached' });
    });
    await request.getByRole('button', { name: 'All changes' }).click();
    return busy;
  });
  print('pull-request-longest-task', requests);
});
