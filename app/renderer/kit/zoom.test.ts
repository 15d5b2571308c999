/*
 * Checks the pure zoom calculations with tables of inputs and expected results, including those
 * that fall back or hit a limit.
 */
import { expect, it } from 'vitest';
import { createClamp, fitZoom, zoomFromWheel } from './zoom';

// Three lines are 48 pixels, hence exp(-0.48). A page height of 0 falls back to 800 pixels, and
// exp(-8) is raised to the minimum of 0.25.
it.each([
  ['a distance in pixels', 1, { deltaY: -100, deltaMode: 0 }, Math.E],
  ['a number of lines', 1, { deltaY: 3, deltaMode: 1 }, Math.exp(-0.48)],
  ['a page of unknown height', 1, { deltaY: 1, deltaMode: 2 }, 0.25],
  ['a distance beyond the maximum', 2, { deltaY: -1000, deltaMode: 0 }, 8],
  ['an invalid distance', 2, { deltaY: Number.NaN, deltaMode: 0 }, 1],
])('calculates the zoom after the mouse wheel was turned by %s', (_, current, wheel, expected) => {
  expect(zoomFromWheel(current, wheel, 0, createClamp(0.25, 8))).toBeCloseTo(expected);
});

// Padding takes 40 pixels off each side length: 360 / 800 gives 0.45, while a width of 40 leaves
// nothing and yields 1.
it.each([
  ['a large image', 400, 400, 800, 200, 0.45],
  ['a small image', 400, 400, 80, 20, 1],
  ['an image in a viewport without space', 40, 400, 80, 20, 1],
])(
  'fitZoom makes an image fit into its viewport, but never enlarges it: %s',
  (_, clientWidth, clientHeight, width, height, expected) => {
    const viewport = document.createElement('div');
    viewport.style.padding = '20px';
    Object.defineProperties(viewport, {
      clientWidth: { value: clientWidth },
      clientHeight: { value: clientHeight },
    });
    expect(fitZoom(viewport, { width, height })).toBe(expected);
  },
);
