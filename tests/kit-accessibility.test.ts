/*
 * Checks the page of UI components in a real browser for three things: problems that an
 * accessibility checker finds, a visible focus outline, and marks that remain visible with forced
 * colors. All tests share one served page address, but each opens and closes its own browser
 * context, so themes and emulated settings don't carry over. Reduced motion is requested
 * throughout, which keeps animations from affecting the results.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { type SamplePage, serveKitPage } from './sample-page-browser';

let kit: SamplePage;

beforeAll(async () => {
  kit = await serveKitPage();
});
afterAll(() => kit.close());

/**
 * The exact names of buttons that each open a menu or a dialog. The test below waits for one of
 * the two after every click, so a button that opens something else would make it fail.
 */
const surfaces = [
  'Checkout',
  'bottom-start',
  'Branch actions',
  'Annotation, plain',
  'Delete chat…',
  'Add API key…',
];

it.each(['light', 'dark'])(
  'the UI components have no serious accessibility problem in the %s theme',
  async (theme) => {
    const page = await kit.open({ reducedMotion: 'reduce' });
    await page.getByLabel('Theme').selectOption(theme);
    await page.locator('.panel-skeleton__line').first().waitFor();
    expect(await findSeriousAccessibilityProblems(page)).toEqual([]);
    for (const surface of surfaces) {
      await page.getByRole('button', { name: surface, exact: true }).click();
      // Checks only the open menu or dialog. The checker would also report the page behind it, although the user can't
      // reach that at the moment.
      const openSurface = ':is([role=menu], [role=dialog])';
      await page.locator(openSurface).first().waitFor();
      expect(await findSeriousAccessibilityProblems(page, openSurface)).toEqual([]);
      // Closes the surface, so that it doesn't cover the next button or get checked in its place.
      await page.keyboard.press('Escape');
    }
    await page.context().close();
  },
);

it('every control that the Tab key reaches has a visible focus outline', async () => {
  const page = await kit.open({ reducedMotion: 'reduce' });
  const unseen = new Set<string>();
  let stops = 0;
  // Ends when the focus returns to the page itself, after the last control. The limit stops the
  // loop if that doesn't happen.
  for (; stops < 300; stops += 1) {
    await page.keyboard.press('Tab');
    // An outline counts as visible if it has a style and is at least 1 px wide. The start of the
    // element's HTML serves as its name, so that a failure shows which control is meant.
    const stop = await page.evaluate<{ isPage: boolean; name: string; isSeen: boolean }>(`(() => {
      const element = document.activeElement;
      const { outlineStyle, outlineWidth } = getComputedStyle(element);
      return {
        isPage: element === document.body,
        name: element.outerHTML.slice(0, 120),
        isSeen: outlineStyle !== 'none' && parseFloat(outlineWidth) >= 1,
      };
    })()`);
    if (stop.isPage) break;
    if (!stop.isSeen) unseen.add(stop.name);
  }
  expect([...unseen]).toEqual([]);
  // Guards against a test that passes without checking much: if the first Tab already ended on the
  // page, `unseen` would be empty as well.
  expect(stops).toBeGreaterThan(60);
  await page.context().close();
});

it('colored indicators without text, such as status dots, stay visible in high-contrast mode', async () => {
  const page = await kit.open({ reducedMotion: 'reduce' });
  // Finds empty elements whose color differs from what is behind them. `ground` climbs past
  // transparent elements to the first one with a background. A transparent mark thus gets the
  // color of its parent and is left out, while a green dot on a white card is kept.
  const visibleMarks = () =>
    page.evaluate<string[]>(`(() => {
      const ground = (element) => {
        const { backgroundColor } = getComputedStyle(element);
        return backgroundColor === 'rgba(0, 0, 0, 0)' ? ground(element.parentElement) : backgroundColor;
      };
      return [...document.querySelectorAll('main :empty:is(span, i, div)')]
        .filter((mark) => mark.checkVisibility() && ground(mark) !== ground(mark.parentElement))
        .map((mark) => mark.className + ' ' + mark.parentElement.className);
    })()`);
  const marks = await visibleMarks();
  // Forced colors replace the backgrounds that the page has set, so a mark that relies on such a
  // background alone takes on the color of its surroundings and disappears from the second list.
  await page.emulateMedia({ forcedColors: 'active' });
  const kept = await visibleMarks();
  expect(marks.filter((mark) => !kept.includes(mark))).toEqual([]);
  // If no marks were found in the first place, the comparison above would succeed without meaning
  // anything.
  expect(marks.length).toBeGreaterThan(10);
  await page.context().close();
});
