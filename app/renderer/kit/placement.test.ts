import { expect, it } from 'vitest';
import { placeHintTooltip } from './hint-placement';
import { parsePlacement } from './placement';

it.each([
  ['bottom-start', 'bottom', 'start'],
  ['top-end', 'top', 'end'],
  ['left', 'left', 'center'],
  ['middle-end', 'bottom', 'end'],
  ['right-middle', 'right', 'center'],
])('reads the placement %s', (text, side, align) => {
  expect(parsePlacement(text)).toEqual({ side, align });
});

it.each([
  ['turns to the left of the pointer', [1100, 100, 200, 40], { left: 888, top: 112 }],
  ['turns above the pointer', [100, 790, 200, 40], { left: 112, top: 738 }],
  ['sticks to the margin when wider than the window', [600, 100, 1400, 40], { left: 8, top: 112 }],
] as const)('%s', (_name, [x, y, width, height], place) => {
  expect(placeHintTooltip(x, y, width, height, 1200, 800)).toEqual(place);
});
