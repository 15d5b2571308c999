/*
 * Checks that the panel opens downwards from a row near the top and upwards from one near the
 * bottom, is cut to 356 pixels for taller content, and switches to the left near the window's
 * right edge.
 */
import { expect, it } from 'vitest';
import { placeModelsPanel } from './models-panel-place';

it.each([
  ['beneath its row', { top: 100, bottom: 128 }, 300, { direction: 'down', height: 300 }],
  ['above, with more room there', { top: 700, bottom: 728 }, 300, { direction: 'up', height: 300 }],
  ['cut to the larger side', { top: 150, bottom: 178 }, 900, { direction: 'down', height: 356 }],
])('puts the models %s', (_case, row, contentHeight, place) => {
  const window = { width: 1000, height: 800 };
  expect(placeModelsPanel({ ...row, right: 500 }, contentHeight, window)).toMatchObject(place);
  expect(placeModelsPanel({ ...row, right: 800 }, contentHeight, window).isLeft).toBe(true);
});
