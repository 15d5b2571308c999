/*
 * Tests dragging a panel's edge, with fake timers to control when animation frames run. A small
 * component passes the hook its inputs, and the tests then fire pointer events and compare the
 * reported widths.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type PanelResize, usePanelResize } from './panel-resize';

const onResize = vi.fn();
const onResizePreview = vi.fn();

// The mocks are shared by the tests, so their recorded calls must be cleared.
beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

function Panel(changes: Partial<PanelResize>) {
  const { isResizing, onPointerDown } = usePanelResize({
    width: 300,
    min: 240,
    max: 400,
    onResize,
    ...changes,
  });
  return <button type="button" data-resizing={isResizing} onPointerDown={onPointerDown} />;
}

const grip = () => screen.getByRole('button');
const isResizing = () => grip().dataset.resizing;
const at = (clientX: number) => ({ clientX });
const nextFrame = () => act(() => vi.advanceTimersByTime(20));
/**
 * Each call has a single argument, so flattening the calls gives a plain list of widths.
 */
const widths = (callback: typeof onResize) => callback.mock.calls.flat();

it('dragging a panel’s edge sets at most one width per frame, and always the last one', () => {
  render(<Panel />);
  fireEvent.pointerDown(grip(), at(500));
  for (const x of [490, 480, 460]) fireEvent.pointerMove(window, at(x));
  nextFrame();
  // A panel on the right grows as the pointer moves left: 300 + (500 - 460) = 340. The moves to
  // 490 and 480 fell in the same frame and are never reported.
  expect(widths(onResize)).toEqual([340]);
  fireEvent.pointerMove(window, at(100));
  // Ending the drag applies the waiting move at once: 300 + 400 = 700, limited to 400. The move
  // after it is ignored.
  fireEvent.pointerCancel(window);
  fireEvent.pointerMove(window, at(0));
  nextFrame();
  expect([widths(onResize), isResizing()]).toEqual([[340, 400], 'false']);
});

it('resizing a panel with a width preview calls onResize only when the drag ends', () => {
  const { unmount } = render(
    <Panel side="left" measureStartWidth={() => 280} onResizePreview={onResizePreview} />,
  );
  fireEvent.pointerDown(grip(), at(500));
  expect(isResizing()).toBe('true');
  // Without a move there was no preview, so there is no final width to report.
  fireEvent.pointerUp(window);
  expect(onResize).not.toHaveBeenCalled();

  fireEvent.pointerDown(grip(), at(500));
  for (const x of [510.4, 0]) {
    fireEvent.pointerMove(window, at(x));
    nextFrame();
  }
  // The measured 280 replaces the width of 300. 280 + 10.4 is rounded to 290, and 280 - 500 is
  // raised to the minimum of 240.
  expect([widths(onResizePreview), widths(onResize)]).toEqual([[290, 240], []]);
  // Unmounting ends the drag too, which reports the last previewed width.
  unmount();
  expect(widths(onResize)).toEqual([240]);
});
