/*
 * Checks `fitToScreen` with restored windows and a new one, on a screen that ends at x = 1440 and
 * y = 900.
 */
import { expect, it } from 'vitest';
import { fitToScreen } from './fit-to-screen';

const laptop = { x: 0, y: 24, width: 1440, height: 876 };

// Each row holds x, y, width and height before and after, and null means unchanged. In the last
// row, only 300 pixels remain below y = 600, so the minimum height of 640 applies and y becomes
// 900 - 640 = 260.
it.each([
  ['inside the screen stays in place', [100, 50, 1200, 700], [100, 50, 1200, 700]],
  [
    'that is partly outside stays in place if the user can still drag it',
    [1300, 300, 1200, 700],
    null,
  ],
  [
    'on a disconnected screen moves to the remaining one',
    [2600, 100, 1300, 700],
    [140, 100, 1300, 700],
  ],
  ['above the screen moves down', [100, -900, 1200, 700], [100, 24, 1200, 700]],
  [
    'that is larger than the screen shrinks to fill it, below its own title bar',
    [10, 44, 2560, 1400],
    [0, 44, 1440, 856],
  ],
  ['with too little room below it moves up', [10, 600, 1200, 1400], [10, 260, 1200, 640]],
])(
  'fitToScreen moves and resizes a restored window to fit the screen: a window %s',
  (_case, before, after) => {
    const [x = 0, y = 0, width = 0, height = 0] = before;
    const fit = fitToScreen({ x, y, width, height }, laptop, { width: 1200, height: 640 });
    expect(Object.values(fit)).toEqual(after ?? before);
  },
);

// A restored window would keep these bounds, because 1140 pixels of its width are visible. As a
// new one, it moves left to 1440 - 1200 = 240 and shrinks to 900 - 124 = 776.
it('a new window is moved and resized until all of it is visible', () => {
  const before = { x: 300, y: 124, width: 1200, height: 800 };
  const fit = fitToScreen(before, laptop, { width: 1200, height: 640 }, true);
  expect(fit).toEqual({ x: 240, y: 124, width: 1200, height: 776 });
});
