/*
 * Checks the direction, height and side of the models panel in a window of 1000 by 800 pixels.
 */
import { expect, it } from 'vitest';
import { calculateModelsPanelPosition } from './models-panel-position';

it.each([
  [
    'below the top of the row if there is room',
    { top: 100, bottom: 128 },
    300,
    { direction: 'down', height: 300 },
  ],
  [
    'above the bottom of the row if there is more room',
    { top: 700, bottom: 728 },
    300,
    { direction: 'up', height: 300 },
  ],
  [
    'on the larger side with less height if there is room on neither',
    { top: 150, bottom: 178 },
    900,
    { direction: 'down', height: 356 },
  ],
])(
  'places the list of a provider’s models next to the provider’s row: %s',
  (_case, row, contentHeight, place) => {
    // For the row at 700 to 728, 92 pixels remain below and 720 above, so 300 pixels of content go
    // up.
    const window = { width: 1000, height: 800 };
    expect(
      calculateModelsPanelPosition({ ...row, right: 500 }, contentHeight, window),
    ).toMatchObject(place);
    // 800 + 240 exceeds 992, so the panel goes left.
    expect(calculateModelsPanelPosition({ ...row, right: 800 }, contentHeight, window).isLeft).toBe(
      true,
    );
  },
);
