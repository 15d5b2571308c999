import { expect, it } from 'vitest';
import { clampBetween, fitZoom, zoomFromWheel } from './zoom';

it.each([
  ['a pixel wheel', 1, { deltaY: -100, deltaMode: 0 }, Math.E],
  ['lines', 1, { deltaY: 3, deltaMode: 1 }, Math.exp(-0.48)],
  ['pages without a height', 1, { deltaY: 1, deltaMode: 2 }, 0.25],
  ['the range', 2, { deltaY: -1000, deltaMode: 0 }, 8],
  ['no number', 2, { deltaY: Number.NaN, deltaMode: 0 }, 1],
])('zooms by %s', (_, current, wheel, expected) => {
  expect(zoomFromWheel(current, wheel, 0, clampBetween(0.25, 8))).toBeCloseTo(expected);
});

it.each([
  ['a large picture', 400, 400, 800, 200, 0.45],
  ['a small picture', 400, 400, 80, 20, 1],
  ['no room', 40, 400, 80, 20, 1],
])('fits %s', (_, clientWidth, clientHeight, width, height, expected) => {
  const viewport = document.createElement('div');
  viewport.style.padding = '20px';
  Object.defineProperties(viewport, {
    clientWidth: { value: clientWidth },
    clientHeight: { value: clientHeight },
  });
  expect(fitZoom(viewport, { width, height })).toBe(expected);
});
