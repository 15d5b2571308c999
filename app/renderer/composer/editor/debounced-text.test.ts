/*
 * Tests the upper limit on the delay with fake timers.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { createTextChangeDebouncer } from './debounced-text';

it('createTextChangeDebouncer calls onChange within a second if the user types without a pause', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const onChange = vi.fn();
  const text = createTextChangeDebouncer(onChange);
  let typed = '';
  // Gaps of 40 ms never reach the 300 ms pause, but 25 of them make 1000 ms, so the longest wait
  // ends with the last step.
  for (let key = 0; key < 25; key += 1) {
    typed += 'a';
    text.edited(() => typed);
    vi.advanceTimersByTime(40);
  }
  expect(onChange).toHaveBeenCalledWith(typed);
});
