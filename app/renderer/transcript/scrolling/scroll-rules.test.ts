/*
 * Tables of cases for the pure functions that turn positions and input events into scroll
 * distances and intents. The geometric cases use a visible range from 100 to 700, and a positive
 * distance scrolls down. The input cases call each function twice, at rest and during automatic
 * scrolling, since some input matters only in the second situation.
 */
import { expect, it } from 'vitest';
import { getScrollIntentFromKey, getScrollIntentFromWheel } from './scroll-intent';
import {
  getScrollDistanceToExpandedContent,
  getScrollDistanceToMatch,
  readingLineOffset,
} from './scroll-rules';

// 120 is a fifth of 600. A fifth of the other heights would be 40 and 400, so those cases cover
// the lower and upper limits.
it.each([
  [200, 72],
  [600, 120],
  [2000, 180],
])(
  'in a view of %i pixels, readingLineOffset assumes that the user is reading %i pixels below the top',
  (height, line) => {
    expect(readingLineOffset(height)).toBe(line);
  },
);

// The expected distances leave 24 pixels free at the top and 72 at the bottom: 110 - 124 = -14,
// and 660 - 628 = 32.
it.each([
  ['already visible', { top: 130, bottom: 150 }, 0],
  ['too near the upper edge', { top: 110, bottom: 130 }, -14],
  ['behind the button that scrolls to the end', { top: 640, bottom: 660 }, 32],
  ['below the visible part', { top: 690, bottom: 710 }, 82],
])(
  'the transcript scrolls only as far as necessary to show a search match that is %s',
  (_where, target, distance) => {
    expect(getScrollDistanceToMatch({ top: 100, bottom: 700 }, target)).toBe(distance);
  },
);

// `above` and `below` are the heights added on each side of the line. Content ending at 320 + 480
// = 800 has to move up to 676, hence 124. With 2000 pixels the line itself sets the limit: it may
// rise from 300 to 124, hence 176.
it.each([
  ['in sight', 300, { above: 0, below: 300 }, 0],
  ['partly below', 300, { above: 0, below: 480 }, 124],
  ['longer than the view', 300, { above: 0, below: 2000 }, 176],
  ['under a line at the upper edge', 110, { above: 0, below: 2000 }, 0],
  ['above its line, which has left the view', 700, { above: 40, below: 0 }, 44],
  ['a long text above its line', 2000, { above: 1700, below: 0 }, 0],
  ['empty', 690, { above: 0, below: 0 }, 0],
])(
  'scrolls as far as necessary to show opened content that is %s',
  (_what, top, grown, distance) => {
    const line = { top, bottom: top + 20 };
    expect(getScrollDistanceToExpandedContent({ top: 100, bottom: 700 }, line, grown)).toBe(
      distance,
    );
  },
);

// A vertical movement must exceed both 1 pixel and the horizontal movement, so -1 and an even
// diagonal don't count.
it.each([
  [{ deltaX: 0, deltaY: -1 }, null, null],
  [{ deltaX: 0, deltaY: -2 }, 'up', 'up'],
  [{ deltaX: 9, deltaY: -9 }, null, null],
  [{ deltaX: 0, deltaY: 5 }, null, 'stay'],
])(
  'for the wheel event %o, getScrollIntentFromWheel returns %j, or %j while the transcript is scrolling automatically',
  (wheel, atRest, whileMoving) => {
    expect([getScrollIntentFromWheel(wheel, false), getScrollIntentFromWheel(wheel, true)]).toEqual(
      [atRest, whileMoving],
    );
  },
);

// Upward keys count in both situations. Space and End count only while the transcript is moving,
// where they stop it.
it.each([
  ['PageUp', false, 'up', 'up'],
  [' ', true, 'up', 'up'],
  [' ', false, null, 'stay'],
  ['End', false, null, 'stay'],
  ['a', false, null, null],
])(
  'for the key "%s" (with Shift: %s), getScrollIntentFromKey returns %j, or %j while the transcript is scrolling automatically',
  (key, shiftKey, atRest, whileMoving) => {
    const pressed = { key, shiftKey };
    expect([getScrollIntentFromKey(pressed, false), getScrollIntentFromKey(pressed, true)]).toEqual(
      [atRest, whileMoving],
    );
  },
);
