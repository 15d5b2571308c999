/*
 * Checks with fake timers that the runtime's info alert stays hidden for its whole delay, and that
 * an error with the same ID shows at once.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ChatAlertList } from './chat-alert-list';

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it('the message that the agent runtime is starting appears only after a delay', () => {
  const starting = { id: 'runtime-status', message: 'Getting ready', tone: 'info' } as const;
  const { rerender } = render(<ChatAlertList alerts={[starting]} />);
  expect(screen.queryByText('Getting ready')).toBeNull();
  act(() => vi.advanceTimersByTime(2000));
  screen.getByText('Getting ready');

  // The new tone and message change the item's key, so a new item mounts that needs no delay.
  rerender(<ChatAlertList alerts={[{ ...starting, message: 'Gone', tone: 'error' }]} />);
  screen.getByText('Gone');
});
