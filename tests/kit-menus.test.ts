/*
 * Drives the kit page in a real browser and checks how its pickers, menus, tooltips and popovers
 * open, close, take and return the focus, and follow the pointer. One kit is served for the whole
 * run, while each test gets a new page that is closed with its context afterwards. The helpers
 * read the shared `page` variable when they are called, so they work only once beforeEach has set
 * it. Reactions that may take a moment are polled or waited for, and plain expects follow once
 * something has shown that the page has reacted.
 */
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { type SamplePage, serveKitPage } from './sample-page-browser';

let kit: SamplePage;
let page: Page;

beforeAll(async () => {
  kit = await serveKitPage();
});
beforeEach(async () => {
  // Several tests measure a box right after a click, so reduced motion is requested to keep a
  // moving surface from giving other numbers.
  page = await kit.open({ reducedMotion: 'reduce' });
});
afterEach(() => page.context().close());
afterAll(() => kit.close());

/**
 * Without `exact`, Playwright would match the name as a case-insensitive part of a longer name.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * If nothing has the focus, the active element is the body, so the result is the text of the whole
 * page and a comparison with a label fails instead of throwing.
 */
const focused = () => page.evaluate<string>('document.activeElement.textContent');
/**
 * boundingBox returns null for an element that isn't visible. Throwing here gives the callers
 * plain numbers, and inside expect.poll it merely leads to another attempt.
 */
const box = async (locator: Locator) => {
  const found = await locator.boundingBox();
  if (!found) throw new Error('not on the page');
  return found;
};
/**
 * Leaves room on both sides of the element, which scrolling it just into view wouldn't guarantee.
 */
const toCentre = (locator: Locator) =>
  locator.evaluate((element) => element.scrollIntoView({ block: 'center' }));

it('a picker opens next to its anchor, and a click on the anchor closes it', async () => {
  const anchor = button('bottom-start');
  const panel = page.getByRole('menu', { name: 'Chat actions' });
  await toCentre(anchor);
  await anchor.click();
  const below = await box(panel);
  const start = await box(anchor);
  expect(below.x).toBeCloseTo(start.x, 0);
  // The panel starts 6 px below the anchor: with an anchor at y 300 that is 32 px high, it must be
  // at 338. A precision of 0 digits allows a difference of less than half a pixel.
  expect(below.y).toBeCloseTo(start.y + start.height + 6, 0);

  // The picker must stay closed after this click. If it closed on the press and opened again on
  // the release, the count wouldn't settle at 0.
  await anchor.click();
  await expect.poll(() => panel.count()).toBe(0);

  const upper = button('top-end');
  await upper.click();
  const above = await box(panel);
  const end = await box(upper);
  // For `top-end` the right edges are compared instead of the left ones, and the panel's bottom
  // edge must be 6 px above the anchor.
  expect(above.x + above.width).toBeCloseTo(end.x + end.width, 0);
  expect(above.y + above.height).toBeCloseTo(end.y - 6, 0);

  // A click elsewhere closes the picker.
  await page.mouse.click(end.x + 400, end.y);
  await expect.poll(() => panel.count()).toBe(0);
});

it('a picker can be used with the keyboard, and returns the focus to its anchor', async () => {
  await button('bottom-start').focus();
  await page.keyboard.press('Enter');
  // Opening the picker leaves the focus on the anchor. It takes the first ArrowDown to move it to
  // an item.
  await expect.poll(focused).toBe('bottom-start');
  await page.keyboard.press('ArrowDown');
  await expect.poll(focused).toBe('Rename');

  // Moves the focus to the disabled item, which must be focusable, because it explains why it is disabled.
  await page.keyboard.press('ArrowDown');
  const hint = page.getByRole('tooltip', { name: 'Only the host can share this chat.' });
  await hint.waitFor();
  await page.keyboard.press('ArrowDown');
  await expect.poll(() => hint.count()).toBe(0);
  await expect.poll(focused).toBe('Archive');

  // From the last item, ArrowDown wraps around to the first one.
  await page.keyboard.press('End');
  await page.keyboard.press('ArrowDown');
  await expect.poll(focused).toBe('Rename');
  await page.keyboard.press('Escape');
  await expect.poll(focused).toBe('bottom-start');
});

it('the arrow keys work in a menu with disabled items, also after a click on one of them', async () => {
  const hint = page.getByRole('tooltip', { name: 'This branch is already checked out.' });
  await button('Branch actions').focus();
  await page.keyboard.press('Enter');
  // Unlike the picker above, this menu moves the focus to its first item as soon as it opens.
  await expect.poll(focused).toBe('Copy name');
  await page.keyboard.press('ArrowDown');
  await hint.waitFor();
  await page.keyboard.press('ArrowDown');
  await expect.poll(focused).toBe('Compare with main');
  // `force` skips Playwright's wait for the item to become enabled, which would otherwise time
  // out.
  await page.getByRole('menuitem', { name: 'Check out' }).click({ force: true });
  // The order is Copy name, Check out, Compare with main. ArrowUp reaches Copy name only if the
  // click has made the disabled item the current one; from Compare with main it would reach Check
  // out.
  await page.keyboard.press('ArrowUp');
  await expect.poll(focused).toBe('Copy name');
});

it('a click outside a menu only closes the menu', async () => {
  const menu = page.getByRole('menuitem', { name: 'Copy name' });
  const below = button('bottom-start');
  const panel = page.getByRole('menu', { name: 'Chat actions' });
  await toCentre(below);
  // Tries another button and then the menu's own button. In both cases the click is used up by
  // closing the menu: it opens no picker, doesn't open the menu again, and the focus goes back to
  // the menu's button.
  for (const closing of [below, button('Branch actions')]) {
    await button('Branch actions').click();
    await menu.waitFor();
    await closing.click();
    await expect.poll(() => menu.count()).toBe(0);
    await expect.poll(focused).toBe('Branch actions');
    expect(await panel.count()).toBe(0);
  }
  // The same rule the other way round: with the picker open, a click on the menu's button closes
  // the picker and opens no menu.
  await below.click();
  await panel.waitFor();
  await button('Branch actions').click();
  await expect.poll(() => panel.count()).toBe(0);
  expect(await menu.count()).toBe(0);

  const text = page.locator('input[value="Harbour Notes"]');
  await button('Branch actions').click();
  await menu.waitFor();
  // A text field is the exception: the click closes the menu and also puts the focus in the field,
  // so the focus must not be pulled back to the menu's button.
  await text.click();
  await expect.poll(() => menu.count()).toBe(0);
  expect(await text.evaluate((element) => element.matches(':focus'))).toBe(true);
});

it('a picker leaves the arrow keys to its sliders and text fields, and passes letters to its search field', async () => {
  await button('Effort').click();
  const effort = page.getByRole('slider', { name: 'Effort' });
  await effort.focus();
  await page.keyboard.press('ArrowUp');
  // The slider has handled the key itself, and the picker hasn't used it to move to another item.
  expect(await effort.inputValue()).toBe('4');
  const notes = page.getByRole('textbox', { name: 'Notes' });
  await notes.focus();
  await page.keyboard.press('ArrowUp');
  expect(await notes.evaluate((element) => element.matches(':focus'))).toBe(true);
  await page.keyboard.press('Escape');

  await button('Checkout').click();
  await page.keyboard.type('s');
  // Moves through the list in the middle of typing. The letters that follow must still be appended
  // to the field: "s" and "ite" give "site".
  await page.keyboard.press('ArrowDown');
  await page.keyboard.type('ite');
  await expect
    .poll(() => page.getByRole('textbox', { name: 'Search projects' }).inputValue())
    .toBe('site');
});

it('a picker closes when its anchor is scrolled out of view', async () => {
  const anchor = button('bottom-start');
  await toCentre(anchor);
  await anchor.click();
  const panel = page.getByRole('menu', { name: 'Chat actions' });
  await panel.waitFor();
  // Wheel events go to whatever is below the pointer, so it has to be placed before scrolling.
  await page.mouse.move(600, 780);
  await page.mouse.wheel(0, 200);
  const follows = async () => (await box(panel)).y - (await box(anchor)).y;
  // The distance from the top of the anchor to the top of the panel is the anchor's height plus
  // the gap of 6 px, so 38 stands for a height of 32. It stays the same while both scroll.
  await expect.poll(follows).toBeCloseTo(38, 0);
  await page.mouse.wheel(0, 900);
  await panel.waitFor({ state: 'detached' });
});

it('a search field keeps the focus while an item is clicked', async () => {
  await button('Checkout').click();
  const field = page.getByRole('textbox', { name: 'Search projects' });
  await page.keyboard.type('site');
  await expect.poll(() => field.inputValue()).toBe('site');

  const item = await box(button('Marketing site'));
  await page.mouse.move(item.x + 20, item.y + 10);
  // Presses and releases separately, because the focus has to be checked in between: pressing the
  // mouse on a button would normally take the focus from the field.
  await page.mouse.down();
  expect(await field.evaluate((element) => element.matches(':focus'))).toBe(true);
  await page.mouse.up();
  // The item in the list has the same name, so the attribute picks out the picker's button, which
  // now shows the chosen project.
  await button('Marketing site').and(page.locator('[aria-haspopup]')).waitFor();
});

it('a disabled control shows an explanation next to the pointer until the page is scrolled', async () => {
  const control = button('Switch branch');
  await toCentre(control);
  const place = await box(control);
  const hint = page.locator('.disabled-control-hint__tooltip');

  await page.mouse.move(place.x + 10, place.y + 10);
  await hint.waitFor();
  // The second move shows that the tooltip follows the pointer. It is 12 px to the right of and
  // below it: 30 + 12 = 42 and 12 + 12 = 24. Left at the first place, it would be at 22.
  await page.mouse.move(place.x + 30, place.y + 12);
  await expect.poll(async () => (await box(hint)).x).toBeCloseTo(place.x + 42, 0);
  expect((await box(hint)).y).toBeCloseTo(place.y + 24, 0);

  await page.mouse.wheel(0, 40);
  await expect.poll(() => hint.count()).toBe(0);

  await button('Branch actions').click();
  await page.getByRole('menuitem', { name: 'Check out' }).hover({ force: true });
  await page.getByRole('tooltip', { name: 'This branch is already checked out.' }).waitFor();
});

it('a disabled button can still be focused, so that its tooltip explains why it is disabled', async () => {
  const buttons = button('Publish');
  await toCentre(buttons.last());
  // The disabled button must be as wide as the enabled one with the same label, so whatever makes
  // it focusable may not change its size.
  expect((await box(buttons.last())).width).toBe((await box(buttons.first())).width);
  await buttons.first().focus();
  // Tab would skip a button with the native `disabled` attribute, and the tooltip would then not
  // appear.
  await page.keyboard.press('Tab');
  await page.getByRole('tooltip', { name: 'Commit or discard your changes first.' }).waitFor();
});

it('a tooltip appears on the specified side, and a label has one only if its text is cut off', async () => {
  const trigger = button('New chat').nth(3);
  await toCentre(trigger);
  await trigger.hover();
  const tooltip = page.locator('.tooltip');
  await tooltip.waitFor();
  const place = await box(trigger);
  // The tooltip is on the right, with a gap of 8 px between it and the trigger.
  expect((await box(tooltip)).x).toBeCloseTo(place.x + place.width + 8, 0);

  // Checks that the tooltip doesn't intercept clicks on the elements that it covers.
  const { x, y, width, height } = await box(tooltip);
  // Joins the coordinates with a comma, so that they can be inserted as the two arguments of
  // elementFromPoint.
  const point = [x + width / 2, y + height / 2].join();
  expect(
    await page.evaluate<boolean>(`document.elementFromPoint(${point}).closest('main') !== null`),
  ).toBe(true);

  const fits = await box(page.getByText('cart.ts', { exact: true }));
  // This label fits, so the old tooltip has to go and no new one may replace it.
  await page.mouse.move(fits.x + 10, fits.y + 10, { steps: 5 });
  await expect.poll(() => tooltip.count()).toBe(0);
  await page.getByText('app/checkout/legacy/discount-code-validation.test.ts').hover();
  await tooltip.waitFor();
});

it('the highlight in a menu follows the pointer and the focus, and skips disabled items', async () => {
  const highlight = page.locator('.u-glide-menu__highlight');
  // Compares the vertical position and the height exactly. While either element has no box the
  // result is false, so the callers keep polling.
  const isBehind = async (name: string) => {
    const [mark, row] = [await highlight.boundingBox(), await button(name).boundingBox()];
    return mark !== null && mark.y === row?.y && mark.height === row.height;
  };
  await button('Allow once').hover();
  await expect.poll(() => isBehind('Allow once')).toBe(true);
  await button('Allow in this chat').hover();
  await expect.poll(() => isBehind('Allow in this chat')).toBe(true);
  await page.mouse.move(0, 0);
  await highlight.waitFor({ state: 'detached' });

  await button('Allow in this chat').focus();
  // The next row to be highlighted after this one is "Don't allow", although a disabled item may
  // not be stepped on.
  await page.keyboard.press('Tab');
  await expect.poll(() => isBehind("Don't allow")).toBe(true);
});

it('closing a popover returns the focus to the control that opened it', async () => {
  await button('Annotation, plain').click();
  await expect.poll(focused).toBe('Remove annotation');
  await page.keyboard.press('Escape');
  await expect.poll(focused).toBe('Annotation, plain');
});
