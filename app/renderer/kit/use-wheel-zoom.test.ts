/*
 * Drives the zoom hook on a bare element, through its buttons' functions and through real wheel
 * events whose `defaultPrevented` tells whether the hook took them.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { useWheelZoom } from './use-wheel-zoom';

it('an image is zoomed by buttons or by Control and the mouse wheel, and the next image starts without zoom', () => {
  const viewport = document.createElement('div');
  const { result, rerender } = renderHook(({ file }) => useWheelZoom(file), {
    initialProps: { file: 'a.png' },
  });
  act(() => result.current.viewportRef(viewport));
  const wheel = (keys: WheelEventInit) => {
    const event = new WheelEvent('wheel', { deltaY: -100, cancelable: true, ...keys });
    act(() => void viewport.dispatchEvent(event));
    return event.defaultPrevented;
  };

  act(() => result.current.zoomIn());
  expect(result.current.zoom).toBe(1.25);
  expect([wheel({}), wheel({ metaKey: true })]).toEqual([false, false]);
  expect(result.current.zoom).toBe(1.25);
  expect(wheel({ ctrlKey: true })).toBe(true);
  // One wheel turn of -100 pixels multiplies by e: 1.25 × 2.71828 gives 3.3979 after rounding to
  // four places.
  expect(result.current.zoom).toBe(3.3979);
  // The fourth step would reach about 8.3, so it stops at the maximum of 8.
  for (let step = 0; step < 5; step++) act(() => result.current.zoomIn());
  expect(result.current.zoom).toBe(8);

  rerender({ file: 'b.png' });
  expect(result.current.zoom).toBe(1);
});
