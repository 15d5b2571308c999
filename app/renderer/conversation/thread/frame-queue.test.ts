import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFrameQueue, noteNewWords } from './frame-queue';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('leaves the frame after new words to them', () => {
  const tell = vi.fn();
  noteNewWords();
  createFrameQueue().add(tell);
  vi.advanceTimersToNextFrame();
  expect(tell).not.toHaveBeenCalled();
  vi.advanceTimersToNextFrame();
  expect(tell).toHaveBeenCalledOnce();
});
