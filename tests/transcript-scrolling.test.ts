/*
 * Measures in a real browser whether the transcript keeps its scroll position while its content,
 * size or focus changes. Tests send code as strings that use the helpers added to the page and the
 * page's own `transcript` object, which changes the content. The central helper is `straying`: it
 * reads a position, acts repeatedly over a number of frames, and returns the largest deviation
 * from the first reading. Most assertions allow a deviation of one pixel for rounding. The tests
 * at two scale factors share a page per factor, while those of the long transcript get a new page
 * each.
 */
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { eventually } from './eventually';
import { type SamplePage, serveScrollingPage } from './sample-page-browser';
import { STEP_TIMEOUT_MS } from './step-timeout';

let site: SamplePage;

beforeAll(async () => {
  site = await serveScrollingPage();
});
// The site is undefined if starting it failed, and closing must not add a second error then.
afterAll(() => site?.close());

/** JavaScript functions that are added to the page. */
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
  /** Returns the key of the first rendered row. Throws an error unless this row is above the visible part. */
  const rowAbove = () => {
    const row = document.querySelector('[data-row-key]');
    if (row.getBoundingClientRect().bottom > scroller().getBoundingClientRect().top)
      throw new Error('in sight');
    return row.dataset.rowKey;
  };
  /** Runs an action at the beginning of a frame, and waits until that frame has been painted. */
  const painted = (act = () => {}) =>
    new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = resolve;
      requestAnimationFrame(() => {
        act();
        port2.postMessage(null);
      });
    });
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

/**
 * Opens a page with the given number of rows and returns it once the transcript reports that it is
 * ready. The helpers have to be added after the navigation, because loading a page discards
 * earlier scripts.
 */
async function openTranscript(rows: number, deviceScaleFactor = 1): Promise<Page> {
  const page = await site.browser.newPage({
    viewport: { width: 1200, height: 800 },
    deviceScaleFactor,
  });
  page.setDefaultTimeout(STEP_TIMEOUT_MS);
  await page.goto(`${site.address}?rows=${rows}`);
  await page.addScriptTag({ content: HELPERS });
  await page.locator('[data-viewport-ready="true"]').waitFor();
  // Wheel events go to whatever is below the pointer, so it has to be over the transcript.
  await page.mouse.move(600, 300);
  return page;
}

/**
 * The helpers exist in the page only, where TypeScript can't see them, so code is passed as a
 * string. The type of the result is the caller's claim and isn't checked.
 */
const evaluated = <Value>(page: Page, code: string) => page.evaluate<Value>(code);

/**
 * Scrolls up like a user, in steps of 300 pixels: the default distance takes 30 wheel events. The
 * wheel call doesn't wait for the scrolling to finish, so the second part repeats until the
 * position is the same before and after a painted frame. It also requires more than 1000 pixels to
 * the end, so that a transcript that jumped back to the end doesn't go unnoticed.
 */
async function readUp(page: Page, distance = 9000) {
  for (let moved = 0; moved < distance; moved += 300) await page.mouse.wheel(0, -300);
  await eventually(async () => {
    const before = await evaluated<number>(page, 'scroller().scrollTop');
    await evaluated(page, 'painted()');
    expect(await evaluated(page, 'scroller().scrollTop')).toBe(before);
    expect(await evaluated(page, 'distanceFromEnd()')).toBeGreaterThan(1000);
  });
}

describe.each([1, 2])('a transcript at scale factor %i', (scale) => {
  let page: Page;
  beforeAll(async () => {
    // Opened once per scale factor, so each test starts with what the previous one left behind.
    // The first test relies on the untouched page, and the last one removes rows.
    page = await openTranscript(200, scale);
  });
  afterAll(() => page?.close());

  it('opens at the end, and stays there while the answer and the message field grow', async () => {
    expect(await evaluated(page, 'distanceFromEnd()')).toBeLessThan(1);
    // `straying` watches 30 frames and acts in every third one, so `step` runs from 0 to 9. The
    // answer grows in all ten steps, the message field changes its height in the fourth, and a row
    // is added in the sixth.
    const grow = `transcript.grow(); if (step === 3) transcript.setFieldHeight(180);
      if (step === 5) transcript.add();`;
    expect(
      await evaluated(page, `straying(distanceFromEnd, (step) => { ${grow} })`),
    ).toBeLessThanOrEqual(1);
  });

  it.each([
    ['the answer grows', 'transcript.grow()'],
    ['a row above grows', 'transcript.grow(rowAbove())'],
    ['older history arrives', 'transcript.loadOlder()'],
    ['new rows arrive', 'transcript.add()'],
  ])('keeps the visible text in place while %s', async (_what, act) => {
    await readUp(page);
    // Chooses the row once and then follows it by its key. If the row disappears from the page,
    // its position is null, which `straying` turns into Infinity, so the test fails. The action is
    // evaluated anew in each step, so `rowAbove()` may return a different row each time.
    expect(
      await evaluated(
        page,
        `(() => { const key = rowInSight();
        return straying(() => topOf(key), () => ${act}); })()`,
      ),
    ).toBeLessThanOrEqual(1);
  });

  it('opens at the last reading position, or at the end if the message there was removed', async () => {
    await readUp(page);
    // Closes and reopens the transcript twice. The first time nothing changes, and the row in
    // sight must return to its old position. The second time that row and its two neighbours are
    // removed while the transcript is closed: for "row-10050", these are 10049, 10050 and 10051.
    // With no message left to return to, the transcript must open at its end.
    const [moved, distance] = await evaluated<number[]>(
      page,
      `(async () => {
        const reopen = async (change = () => {}) => {
          transcript.setOpen(false);
          change();
          await painted();
          await painted(() => transcript.setOpen(true));
        };
        const key = rowInSight();
        const top = topOf(key);
        await reopen();
        const moved = topOf(key) - top;
        await reopen(() => {
          const row = Number(key.slice(4));
          for (const gone of [row - 1, row, row + 1]) transcript.remove('row-' + gone);
        });
        return [moved, distanceFromEnd()];
      })()`,
    );
    // Infinity makes a missing result fail instead of counting as no movement.
    expect(Math.abs(moved ?? Infinity)).toBeLessThanOrEqual(1);
    expect(distance).toBeLessThanOrEqual(1);
  });
});

describe('a long transcript', () => {
  let page: Page;
  beforeEach(async () => {
    // A new page for each test, because the tests change styles, elements and the scroll position.
    page = await openTranscript(200);
  });
  afterEach(() => page?.close());

  it('opens at the end if the user left it there, even if an answer has grown since', async () => {
    // Reads the key of the last row while the transcript is still open, then lets that row grow
    // nine times while it is closed. A position restored in pixels would now be too far up, so the
    // end itself has to be found again.
    const distance = await evaluated<number>(
      page,
      `(async () => {
        const latest = [...document.querySelectorAll('[data-row-key]')].at(-1).dataset.rowKey;
        transcript.setOpen(false);
        for (let line = 0; line < 9; line += 1) transcript.grow(latest);
        await painted(() => transcript.setOpen(true));
        await painted();
        return distanceFromEnd();
      })()`,
    );
    expect(distance).toBeLessThanOrEqual(1);
  });

  it('scrolls down when the user expands details at the end of the transcript, so that the details are visible', async () => {
    const details = page.getByRole('button', { name: 'Details of' }).last();
    const unfolded = page.getByText('More', { exact: true });
    // Simulates the message field, which covers the end of a chat.
    await evaluated(page, `scroller().style = 'padding-bottom: 20px; scroll-padding-bottom: 20px'`);
    await details.click();
    const sight = await page.locator('.chat-thread-scroll').boundingBox();
    // The lowest 20 pixels don't count as visible, because the simulated message field covers
    // them. A transcript from 0 to 800 ends at 780 here.
    const bottomOfSight = (sight?.y ?? 0) + (sight?.height ?? 0) - 20;
    // The details must have their full height of 600 pixels and end above the message field.
    await eventually(async () => {
      const shown = await unfolded.boundingBox();
      expect(shown?.height).toBe(600);
      expect((shown?.y ?? 0) + 600).toBeLessThan(bottomOfSight);
    });
    // The button must stay in sight as well, so the transcript may not scroll further than needed.
    expect((await details.boundingBox())?.y).toBeGreaterThan(sight?.y ?? 0);
    // The focused element is the button that was just clicked. While the details are open, a
    // growing answer must not pull the transcript to the end and move the button away.
    const strayed = `straying(() => Math.round(document.activeElement.getBoundingClientRect().top),
      () => transcript.grow())`;
    expect(await evaluated(page, strayed)).toBeLessThanOrEqual(1);

    // Collapsing the details brings the transcript back to its end. Growing once more shows that
    // it follows the answer again, rather than just happening to be there.
    await details.click();
    const atEnd = () =>
      eventually(async () =>
        expect(await evaluated(page, 'distanceFromEnd()')).toBeLessThanOrEqual(1),
      );
    await atEnd();
    await evaluated(page, 'painted().then(() => painted(transcript.grow))');
    await atEnd();
  });

  it('does not scroll while the user is pressing a button in it', async () => {
    // Removes the attribute that marks the button as one that expands something, so that this
    // tests an ordinary button. The click listener later shows whether the press counted as a
    // click.
    const top = await evaluated<number>(
      page,
      `(() => {
        const button = [...document.querySelectorAll('article button')].at(-1);
        button.removeAttribute('aria-expanded');
        button.addEventListener('click', () => { globalThis.isClicked = true; });
        return button.getBoundingClientRect().top;
      })()`,
    );
    const button = page.locator('article button').last();
    await button.hover();
    await page.mouse.down();
    // Only serves to let the answer grow ten times while the mouse button is down. The returned
    // deviation isn't checked, since the distance from the end may grow here.
    await evaluated(page, 'straying(distanceFromEnd, () => transcript.grow())');
    expect((await button.boundingBox())?.y).toBeCloseTo(top, 0);
    // A browser sends the click to the button only if it is still below the pointer on release. If
    // the transcript had scrolled in the meantime, the click would be lost.
    await page.mouse.up();
    expect(await evaluated(page, 'globalThis.isClicked')).toBe(true);
    // After the release, the transcript has to catch up with the growth that it ignored.
    await eventually(async () =>
      expect(await evaluated(page, 'distanceFromEnd()')).toBeLessThanOrEqual(1),
    );
  });

  it('stays at the end while an element there collapses', async () => {
    // Adds a block of 300 pixels to the last message and shrinks it by 50 pixels per frame, from
    // 250 down to 0. The largest distance from the end is kept, so a jump in a single frame is
    // enough to fail, even if the position is corrected later.
    const strayed = await evaluated<number>(
      page,
      `(async () => {
        // Adds the same padding as in the application. There, the message field covers the end of the chat.
        scroller().style = 'padding-bottom: 150px; scroll-padding-bottom: 150px';
        const fold = document.createElement('div');
        fold.style.height = '300px';
        [...document.querySelectorAll('article')].at(-1).append(fold);
        await painted();
        await painted();
        let most = distanceFromEnd();
        for (let height = 250; height >= 0; height -= 50) {
          fold.style.height = height + 'px';
          // Forces a layout here, as other scripts may do at any time, to check that this doesn't disturb the scroll
          // position.
          scroller().getBoundingClientRect();
          await painted();
          most = Math.max(most, distanceFromEnd());
        }
        return most;
      })()`,
    );
    expect(strayed).toBeLessThanOrEqual(1);
  });

  it('does not scroll when the user expands details that fit into the window', async () => {
    await readUp(page);
    // This is an expression that searches again whenever it is used. It finds the first button
    // that expands something and is more than 20 pixels below the top of the window.
    const line = `[...document.querySelectorAll('[aria-expanded]')].find(
      (button) => button.getBoundingClientRect().top > 20)`;
    const top = `Math.round(${line}.getBoundingClientRect().top)`;
    // Leaves the button 30 pixels below the top. That is above the limit of 20, so the expression
    // keeps finding this button.
    await evaluated(page, `scroller().scrollBy(0, ${line}.getBoundingClientRect().top - 30)`);
    await evaluated(page, 'painted().then(() => painted())');
    // Clicks in the first step only. The remaining steps do nothing, but their frames are still
    // watched for late movements.
    const press = `(step) => step === 0 && ${line}.click()`;
    expect(await evaluated(page, `straying(() => ${top}, ${press})`)).toBeLessThanOrEqual(1);
    // Without this, a click that expanded nothing would pass as well.
    await page.getByText('More', { exact: true }).waitFor();
  });

  it('keeps an element that was focused with the tab key in place while the answer grows', async () => {
    // Focuses the transcript itself before the listener is added, so this focus doesn't trigger
    // it. The Tab key then moves on to an element inside.
    await page.locator('.chat-thread-scroll').focus();
    // Starts measuring at the very moment the focus arrives, which a call after the key press
    // would miss. The final `null` is the result of the expression: otherwise `evaluate` would
    // wait for the promise, which can't resolve before the key is pressed.
    await evaluated(
      page,
      `globalThis.strayed = new Promise((resolve) => {
        const top = () => Math.round(document.activeElement.getBoundingClientRect().top);
        const follow = () => resolve(straying(top, () => transcript.grow()));
        scroller().addEventListener('focusin', follow, { once: true });
      }), null`,
    );
    await page.keyboard.press('Tab');
    expect(await evaluated(page, 'strayed')).toBeLessThanOrEqual(1);
    // Makes sure that the measured element was a button in a message.
    expect(await evaluated(page, 'document.activeElement.textContent')).toMatch(/^Details of/);
  });

  it("doesn't scroll when the user starts to edit an earlier prompt", async () => {
    // Adds a field of 200 pixels to a visible message and focuses it, in the first step only. The
    // transcript is at its end at this point, so following the new height would push the message
    // up, and focusing may scroll too.
    const strayed = await evaluated(
      page,
      `(() => {
        const rows = [...document.querySelectorAll('article')];
        const row = rows.find((one) => one.getBoundingClientRect().top > 20);
        const edit = () => {
          const field = document.createElement('textarea');
          field.style.height = '200px';
          row.append(field);
          field.focus();
        };
        return straying(() => row.getBoundingClientRect().top, (step) => step === 0 && edit());
      })()`,
    );
    expect(strayed).toBeLessThanOrEqual(1);
  });

  it('scrolls to the beginning with the Home key, and to the end with the End key', async () => {
    await page.locator('.chat-thread-scroll').focus();
    await page.keyboard.press('Home');
    // The position is null until the first row has been rendered, so the check is repeated. The
    // row comes to rest 16 pixels below the top edge.
    await eventually(async () => expect(await evaluated(page, 'topOf("row-10000")')).toBe(16));
    await page.keyboard.press('End');
    await eventually(async () =>
      expect(await evaluated(page, 'distanceFromEnd()')).toBeLessThanOrEqual(1),
    );
  });

  it('keeps the first visible line of a long answer in place when the width changes', async () => {
    // The width is a piece of code, not a number, so that a call can also pass an expression that
    // depends on the step.
    const setWidth = (width: string) => `scroller().parentElement.style.width = ${width} + 'px'`;
    const lengthen = 'for (let line = 0; line < 60; line += 1) transcript.grow()';
    await evaluated(page, `painted(() => { ${setWidth('400')}; ${lengthen}; })`);
    // The transcript is just 400 pixels wide now, so the pointer has to move left to stay over it.
    await page.mouse.move(200, 300);
    await readUp(page, 3000);
    // Follows one character near the top left of the visible text through ten changes of width.
    // The list of five widths is used twice and ends with 400, so each of the four measurements
    // starts at the same width. They differ in what happened before: plain scrolling, growth
    // above, text pushed down without scrolling, and the start of the answer in view. If the text
    // node is replaced, its position is null and the measurement becomes Infinity.
    const strayed = await evaluated<number[]>(
      page,
      `(async () => {
        const strayingLine = async () => {
          // Waits until the transcript no longer counts as being scrolled.
          await new Promise((resolve) => setTimeout(resolve, 300));
          await painted();
          await painted();
          const { left } = document.querySelector('.chat-message-list').getBoundingClientRect();
          const { top } = scroller().getBoundingClientRect();
          const line = document.caretPositionFromPoint(left + 1, top + 22);
          const lineTop = () => line.offsetNode.isConnected ? line.getClientRect().top : null;
          return straying(lineTop, (step) => {
            ${setWidth('[1200, 700, 500, 1200, 400][step % 5]')};
            // Forces a layout here, as other scripts may do at any time. The browser would scroll up if the transcript
            // became too short for its scroll position.
            lineTop();
          });
        };
        const strayed = [await strayingLine()];
        // Changes which line is the first one at the same scroll position.
        const { scrollTop } = scroller();
        await painted(() => transcript.grow(rowAbove()));
        await painted(() => scroller().scrollTo(0, scrollTop));
        strayed.push(await strayingLine());
        // Moves the text down without scrolling, as expanded details do.
        const details = document.createElement('div');
        details.style.height = '300px';
        await painted(() => [...document.querySelectorAll('article')].at(-1).prepend(details));
        strayed.push(await strayingLine());
        // Scrolls to the beginning of the answer, with the end of the row above still in view.
        const { rowKey } = [...document.querySelectorAll('[data-row-key]')].at(-1).dataset;
        await painted(() => scroller().scrollBy(0, topOf(rowKey) - 10));
        strayed.push(await strayingLine());
        return strayed;
      })()`,
    );
    expect(Math.max(...strayed)).toBeLessThanOrEqual(1);
  });

  it('loads older messages near the top without moving the visible text', async () => {
    await page.locator('.chat-thread-scroll').hover();
    // Begins with a real wheel movement upwards, as by a user who leaves the end.
    await page.mouse.wheel(0, -10);
    await evaluated(page, 'scroller().scrollTo(0, 260), painted().then(() => painted())');
    // Older messages become available only now, and the row to follow is chosen before the
    // transcript moves to 190. The empty action means that just the loading itself can move the
    // text during the 30 frames.
    const strayed = await evaluated<number>(
      page,
      `(async () => {
        transcript.setHistory(1);
        const key = rowInSight();
        await painted(() => scroller().scrollTo(0, 190));
        return straying(() => topOf(key), () => {});
      })()`,
    );
    expect(strayed).toBeLessThanOrEqual(1);
    // Shows that messages were really added above: the position was 190, and it has to rise with
    // the height of the new rows for the text to stay in place.
    expect(await evaluated(page, 'scroller().scrollTop')).toBeGreaterThan(1000);
  });

  it('finds text that is out of view, and lets the user scroll away afterwards', async () => {
    await page.getByRole('button', { name: 'Find', exact: true }).click();
    const field = page.getByPlaceholder('Find in chat');
    await field.fill('10011.1.');
    // The found text is marked with a CSS highlight, which doesn't change any element. A highlight
    // is a set of ranges, and converting a range to a string gives its text. The empty list stands
    // in until the highlight is registered.
    const marked = `[...(CSS.highlights.get('chat-find-active') ?? [])].map(String)`;
    await eventually(async () => expect(await evaluated(page, marked)).toEqual(['10011.1.']));
    expect(await page.locator('.chat-find-bar__count').textContent()).toBe('1 / 1');
    // The row must be rendered, and its top may be at most 100 pixels above the visible part.
    expect(await evaluated(page, 'topOf("row-10011")')).toBeGreaterThan(-100);

    // The click on the Find button took the pointer away from the transcript.
    await page.mouse.move(600, 300);
    await page.mouse.wheel(0, 3000);
    // A row far out of view is removed from the page. The further wait gives the search time to
    // scroll back to its result, which it must not do.
    await page.locator('[data-row-key="row-10011"]').waitFor({ state: 'detached' });
    await evaluated(page, 'new Promise((resolve) => setTimeout(resolve, 300))');
    expect(await page.locator('[data-row-key="row-10011"]').count()).toBe(0);
  });

  it('scrolls to a prompt when the user clicks its mark in the minimap, and back to the end', async () => {
    await page.getByRole('navigation', { name: 'Conversation outline' }).waitFor();
    await page.getByRole('button', { name: 'Jump to your message: Question 10020' }).click();
    // Rounds the position because it can be a fraction of a pixel. The prompt stops 140 pixels
    // below the top edge, not directly at it.
    await eventually(async () =>
      expect(Math.round(await evaluated<number>(page, 'topOf("row-10020")'))).toBe(140),
    );
    await page.getByRole('button', { name: 'Scroll to bottom' }).click();
    await eventually(async () =>
      expect(await evaluated(page, 'distanceFromEnd()')).toBeLessThanOrEqual(1),
    );
  });
});
