import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { openBrowser } from './browser';
import { eventually } from './eventually';
import { servePage } from './served-page';

let site: Awaited<ReturnType<typeof servePage>>;
let browser: Browser;

beforeAll(async () => {
  site = await servePage('app/renderer/transcript/page/vite.config.ts');
  browser = await openBrowser();
});
afterAll(async () => {
  await browser?.close();
  await site?.close();
});

/** Runs in the page. */
const HELPERS = `
  const scroller = () => document.querySelector('.chat-thread-scroll');
  const distanceFromEnd = () =>
    scroller().scrollHeight - scroller().clientHeight - scroller().scrollTop;
  const topOf = (key) => {
    const row = document.querySelector('[data-row-key="' + key + '"]');
    return row ? row.getBoundingClientRect().top - scroller().getBoundingClientRect().top : null;
  };
  const rowInSight = () =>
    [...document.querySelectorAll('[data-row-key]')].find(
      (row) => topOf(row.dataset.rowKey) >= 0,
    ).dataset.rowKey;
  /** Acts at the beginning of a frame, and goes on once that frame is painted. */
  const painted = (act = () => {}) =>
    new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = resolve;
      requestAnimationFrame(() => {
        act();
        port2.postMessage(null);
      });
    });
  /** How far a value strays from its first one, in any of the painted frames. */
  const straying = async (read, act) => {
    const first = read();
    let most = 0;
    for (let frame = 0; frame < 30; frame += 1) {
      await painted(() => frame % 3 === 0 && act(frame / 3));
      const now = read();
      most = now === null ? Infinity : Math.max(most, Math.abs(now - first));
    }
    return most;
  };
`;

async function openTranscript(rows: number, deviceScaleFactor = 1): Promise<Page> {
  const page = await browser.newPage({
    viewport: { width: 1200, height: 800 },
    deviceScaleFactor,
  });
  await page.goto(`${site.address}?rows=${rows}`);
  await page.addScriptTag({ content: HELPERS });
  await page.locator('[data-viewport-ready="true"]').waitFor();
  await page.mouse.move(600, 300);
  return page;
}

const evaluated = <Value>(page: Page, code: string) => page.evaluate<Value>(code);

async function readUp(page: Page, distance = 9000) {
  for (let moved = 0; moved < distance; moved += 300) await page.mouse.wheel(0, -300);
  await eventually(async () => {
    const before = await evaluated<number>(page, 'scroller().scrollTop');
    await evaluated(page, 'painted()');
    expect(await evaluated(page, 'scroller().scrollTop')).toBe(before);
    expect(await evaluated(page, 'distanceFromEnd()')).toBeGreaterThan(1000);
  });
}

describe.each([1, 2])('at scale factor %i', (scale) => {
  let page: Page;
  beforeAll(async () => {
    page = await openTranscript(200, scale);
  });
  afterAll(() => page?.close());

  it('opens at the end and stays there while the answer grows and the field above it too', async () => {
    expect(await evaluated(page, 'distanceFromEnd()')).toBeLessThan(1);
    const grow = `transcript.grow(); if (step === 3) transcript.setFieldHeight(180);
      if (step === 5) transcript.add();`;
    expect(
      await evaluated(page, `straying(distanceFromEnd, (step) => { ${grow} })`),
    ).toBeLessThanOrEqual(1);
  });

  it.each([
    ['the answer grows', 'transcript.grow()'],
    ['a row above grows', 'transcript.grow(3)'],
    ['older history arrives', 'transcript.loadOlder()'],
    ['new rows arrive', 'transcript.add()'],
  ])('keeps the line of the reader in place while %s', async (_what, act) => {
    await readUp(page);
    expect(
      await evaluated(
        page,
        `(() => { const key = rowInSight();
        return straying(() => topOf(key), () => ${act}); })()`,
      ),
    ).toBeLessThanOrEqual(1);
  });
});
