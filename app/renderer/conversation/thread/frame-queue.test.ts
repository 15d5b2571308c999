/*
 * Checks, with simulated time, that queued work skips a frame that follows new text too closely.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createAnimationFrameQueue, delayQueuedUpdatesWhileTextRenders } from './frame-queue';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('delays other updates of the page by one frame after new answer text was shown', () => {
  const run = vi.fn();
  delayQueuedUpdatesWhileTextRenders();
  createAnimationFrameQueue().add(run);
  // This frame comes after about 16 ms, within the 25 ms delay; the next comes after about 32 ms.
  vi.advanceTimersToNextFrame();
  expect(run).not.toHaveBeenCalled();
  vi.advanceTimersToNextFrame();
  expect(run).toHaveBeenCalledOnce();
});
