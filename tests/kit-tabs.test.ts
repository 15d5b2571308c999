/*
 * Checks rows of tabs in a real browser: dragging tabs to a new place, scrolling the row, keeping
 * the selected tab in view and drawing the line below the active tab. Before each test a new page
 * is opened and the project tabs are scrolled into view, because dragging works with raw mouse
 * coordinates. The helpers look up the tabs again on each call, so they give the current order and
 * selection even after tabs have moved. The last two tests use other rows of tabs on the same
 * page.
 */
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { type SamplePage, serveKitPage } from './sample-page-browser';

let kit: SamplePage;
let page: Page;

beforeAll(async () => {
  kit = await serveKitPage();
});
beforeEach(async () => {
  page = await kit.open();
  await strip().scrollIntoViewIfNeeded();
});
afterEach(() => page.context().close());
afterAll(() => kit.close());

const strip = () => page.getByRole('tablist', { name: 'Open projects' });
const tab = (name: string) => strip().getByRole('tab', { name });
/**
 * Lists the labels in document order, so a move counts only once the elements themselves have been
 * reordered.
 */
const order = () => strip().getByRole('tab').allTextContents();
const firstThree = async () => (await order()).slice(0, 3);
const selected = () => strip().getByRole('tab', { selected: true }).textContent();

/** Presses the mouse button on a tab and moves the pointer by a distance in several steps. */
async function drag(name: string, distance: number) {
  // The mouse button is still down when this function returns. The caller has to release it, or
  // press Escape first to cancel.
  const box = await tab(name).boundingBox();
  if (!box) throw new Error(`There is no tab "${name}"`);
  const x = box.x + 20;
  const y = box.y + box.height / 2;
  await page.mouse.move(x, y);
  await page.mouse.down();
  // With a distance of 120, the pointer moves by 15 px at a time, so the page sees a gradual
  // movement and not one jump.
  await page.mouse.move(x + distance, y, { steps: 8 });
}

it('dragging a tab by a few pixels only selects it, and dragging it further moves it', async () => {
  // A movement of 4 px still counts as a click, so the tab is selected on release.
  await drag('Marketing site', 4);
  await page.mouse.up();
  await expect.poll(selected).toBe('Marketing site');

  await drag('Checkout', 120);
  await page.mouse.up();
  await expect.poll(firstThree).toEqual(['Design system', 'Checkout', 'Marketing site']);
  // Moving a tab doesn't select it: Marketing site is still selected from the step before.
  await expect.poll(selected).toBe('Marketing site');

  // A plain click must work again after dragging, so nothing left over from the drag may swallow
  // it.
  await tab('Checkout').click();
  await expect.poll(selected).toBe('Checkout');
});

it("a tab is dropped at the pointer's last position, even if no frame has been drawn since", async () => {
  // Sends all events in one task of the event loop, so that no frame is painted between them.
  await page.evaluate(`{
    const tab = document.querySelector('[data-side-panel-tab-instance-id="Checkout"]');
    const { left, top } = tab.getBoundingClientRect();
    const point = (type, distance) => {
      const place = { clientX: left + 20 + distance, clientY: top + 10 };
      tab.dispatchEvent(new PointerEvent(type, { bubbles: true, ...place }));
    };
    point('pointerdown', 0);
    point('pointermove', 10);
    point('pointermove', 120);
    point('pointerup', 120);
  }`);
  // The tab must land where a drag by 120 px puts it in the test above, not where the earlier move
  // by 10 px would have left it.
  await expect.poll(firstThree).toEqual(['Design system', 'Checkout', 'Marketing site']);
});

it('Escape cancels dragging, and all tabs return to their places', async () => {
  const before = await order();
  await drag('Checkout', 260);
  await page.keyboard.press('Escape');
  // The button is released after the cancellation, and this must not drop the tab after all.
  await page.mouse.up();
  await expect.poll(order).toEqual(before);
  expect(await strip().locator('.right-rail-panel__drop-slot, .is-dragging').count()).toBe(0);
  // Accepts a missing attribute as well as an empty one. A leftover offset would keep the tab away
  // from its place.
  expect(await tab('Checkout').getAttribute('style')).toBeFalsy();
});

it('dragging a tab to the edge of the tab bar scrolls the tabs', async () => {
  const viewport = strip().locator('..');
  const box = await viewport.boundingBox();
  if (!box) throw new Error('The strip is gone');
  // The largest possible scroll position, taken before dragging, because the dragged tab could
  // make the content wider.
  const end = await viewport.evaluate((row) => row.scrollWidth - row.clientWidth);
  // The drag starts 20 px inside the tab. For a tab at the left edge of the bar, the pointer stops
  // at 20 + width - 30, which is 10 px before the right edge. It then rests there while the row
  // scrolls on.
  await drag('Checkout', box.width - 30);
  await expect.poll(() => viewport.evaluate((row) => row.scrollLeft)).toBeGreaterThanOrEqual(end);
  await page.mouse.up();
  await expect.poll(async () => (await order()).at(-1)).toBe('Checkout');
  // Checks that the row of tabs hasn't become longer, although a tab was dragged beyond its end.
  const row = await strip().boundingBox();
  // The row is scrolled to its end, so its right edge must meet that of the visible part. Extra
  // length would put it further to the right.
  expect((row?.x ?? 0) + (row?.width ?? 0)).toBeCloseTo(box.x + box.width, 0);
});

it('a button for scrolling a row of tabs is disabled if there are no more tabs in that direction', async () => {
  const left = page.getByRole('button', { name: 'Scroll tabs left' });
  const right = page.getByRole('button', { name: 'Scroll tabs right' });
  const areDisabled = async () => [await left.isDisabled(), await right.isDisabled()];
  await expect.poll(areDisabled).toEqual([true, false]);

  await right.click();
  await expect.poll(() => right.isDisabled()).toBe(true);
  await tab('Search index').focus();
  // Goes to the next tab and deletes two tabs in a row. Search index has to survive as the last
  // one, so the focus may not jump to it after the first deletion.
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Delete');
  await page.keyboard.press('Delete');
  await expect.poll(async () => (await order()).slice(-2)).toEqual(['Billing', 'Search index']);

  await page.setViewportSize({ width: 1600, height: 800 });
  await page.addStyleTag({ content: '.page__chapters { padding-right: 0 !important }' });
  // With enough room for the tabs, the button is removed and not just disabled.
  await expect.poll(() => right.count()).toBe(0);
});

it('the selected tab stays visible when the tab bar becomes narrower or another tab wider, unless the user has scrolled to other tabs', async () => {
  const row = strip().locator('..');
  // Sets the width of the element around the row. The row itself is narrower than that.
  const narrow = (width: number) =>
    row.locator('..').evaluate((element, size) => {
      element.style.width = `${size}px`;
    }, width);
  const isShown = async () => {
    const [seen, chosen] = [await row.boundingBox(), await tab('Telemetry pipeline').boundingBox()];
    if (!seen || !chosen) return false;
    // Allows 1 px on both sides for rounding: in a row from 100 to 400, a tab from 99 to 401 still
    // counts as visible.
    return chosen.x >= seen.x - 1 && chosen.x + chosen.width <= seen.x + seen.width + 1;
  };
  await tab('Telemetry pipeline').click();
  await narrow(340);
  await expect.poll(isShown).toBe(true);
  // Makes a different tab wider, which can push the selected one out of view without any change to
  // the bar.
  await tab('Checkout').evaluate((element) => {
    element.style.minWidth = '400px';
  });
  await expect.poll(isShown).toBe(true);

  await page.getByRole('button', { name: 'Scroll tabs left' }).click();
  await expect.poll(isShown).toBe(false);
  await narrow(320);
  // Waits until the new width has reached the row. Checked earlier, the tab would be out of view
  // simply because nothing had happened yet.
  await expect.poll(async () => (await row.boundingBox())?.width).toBeLessThan(260);
  expect(await isShown()).toBe(false);
});

it('the line below the active tab has the same position and width as the tab', async () => {
  const trigger = (name: string) => page.getByRole('tab', { name });
  const line = page.locator('[data-slot="tab-indicator"]');
  const isUnder = async (name: string) => {
    const [tabBox, lineBox] = [await trigger(name).boundingBox(), await line.boundingBox()];
    if (!tabBox || !lineBox) return false;
    // Allows less than 0.6 px: a line at 100.5 fits a tab at 100, a line at 101 doesn't.
    return Math.abs(tabBox.x - lineBox.x) < 0.6 && Math.abs(tabBox.width - lineBox.width) < 0.6;
  };

  await expect.poll(() => isUnder('Overview')).toBe(true);
  await trigger('Files 12').click();
  await expect.poll(() => isUnder('Files 12')).toBe(true);
  // Makes the active tab wider without selecting anything, so the line has to react to the change
  // of size alone.
  await trigger('Files 12').evaluate((element) => {
    element.textContent = 'Files 12 of 1,204';
  });
  await expect.poll(() => isUnder('Files 12 of 1,204')).toBe(true);
});

it('focusing a tab that is out of sight scrolls the row of tabs, but not the page', async () => {
  const row = page.getByRole('tablist', { name: 'Pull request' });
  const scrolled = () => page.locator('.page__chapters').evaluate((element) => element.scrollTop);
  // The shared page has already been scrolled by beforeEach, so a second one is needed to see that
  // the page starts at the top.
  const fresh = await kit.open();
  expect(await fresh.locator('.page__chapters').evaluate((e) => e.scrollTop)).toBe(0);
  await fresh.context().close();

  // Makes the row too narrow for its tabs, so that there is something to scroll.
  await row.evaluate((element) => {
    element.style.width = '160px';
  });
  const before = await scrolled();
  await page.getByRole('tab', { name: 'Activity' }).evaluate((tab) => {
    // Turns off the browser's own scrolling on focus. If the row scrolls nevertheless, the kit has
    // done it.
    tab.focus({ preventScroll: true });
  });
  await expect.poll(() => row.evaluate((element) => element.scrollLeft)).toBeGreaterThan(0);
  expect(await scrolled()).toBe(before);
});
