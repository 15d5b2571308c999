/*
 * Tests how placement texts are parsed and where a tooltip goes near the window's edges.
 */
import { expect, it } from 'vitest';
import { placeHintTooltip } from './hint-placement';
import { parsePlacement } from './placement';

// An unknown side becomes "bottom" without losing a valid alignment, as "middle-end" shows.
it.each([
  ['bottom-start', 'bottom', 'start'],
  ['top-end', 'top', 'end'],
  ['left', 'left', 'center'],
  ['middle-end', 'bottom', 'end'],
  ['right-middle', 'right', 'center'],
])('parsePlacement splits "%s" into a side and an alignment', (text, side, align) => {
  expect(parsePlacement(text)).toEqual({ side, align });
});

// The window is 1200 by 800. At the right edge, the expected left is 1100 - 12 - 200 = 888; at the
// lower edge, the expected top is 790 - 12 - 40 = 738.
it.each([
  [
    'moves to the left of the pointer at the right edge of the window',
    [1100, 100, 200, 40],
    { left: 888, top: 112 },
  ],
  [
    'moves above the pointer at the lower edge of the window',
    [100, 790, 200, 40],
    { left: 112, top: 738 },
  ],
  [
    'stays at the left margin if it is wider than the window',
    [600, 100, 1400, 40],
    { left: 8, top: 112 },
  ],
] as const)(
  'a tooltip at the pointer is placed inside the window: it %s',
  (_name, [x, y, width, height], place) => {
    expect(placeHintTooltip(x, y, width, height, 1200, 800)).toEqual(place);
  },
);
