import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createAnimationFrameQueue, delayQueuedUpdates } from './frame-queue';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('postpones queued work by one frame after an answer has shown new text', () => {
  const run = vi.fn();
  delayQueuedUpdates();
  createAnimationFrameQueue().add(run);
  vi.advanceTimersToNextFrame();
  expect(run).not.toHaveBeenCalled();
  vi.advanceTimersToNextFrame();
  expect(run).toHaveBeenCalledOnce();
});
