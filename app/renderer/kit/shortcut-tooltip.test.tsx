/*
 * Checks when tooltips open and close, using two neighbouring controls and a faked clock. The
 * steps build on each other: each one starts from the tooltip state and the pointer state that the
 * previous one left behind.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ShortcutTooltip } from './shortcut-tooltip';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const tips = () => screen.queryAllByRole('tooltip').map(({ textContent }) => textContent);

it('a tooltip appears after a delay for the pointer and at once for the keyboard, and closes the previous one', () => {
  vi.useFakeTimers();
  render(
    <>
      <ShortcutTooltip label="Archive chat">
        <button type="button">Archive</button>
      </ShortcutTooltip>
      <ShortcutTooltip label="Rename chat">
        <button type="button">Rename</button>
      </ShortcutTooltip>
    </>,
  );
  const [archive, rename] = screen.getAllByRole('button') as [HTMLElement, HTMLElement];
  const rest = (ms: number) => act(() => vi.advanceTimersByTime(ms));

  // The pointer leaves the button before the tooltip's delay is over, so no tooltip should appear.
  fireEvent.pointerMove(archive);
  // Half of the 100 ms delay, so leaving now must cancel the timer.
  rest(50);
  fireEvent.pointerLeave(archive);
  rest(500);
  expect(tips()).toEqual([]);

  // Makes any selector match, so that the focus counts as coming from the keyboard.
  vi.spyOn(archive, 'matches').mockReturnValue(true);
  act(() => archive.focus());
  expect(tips()).toEqual(['Archive chat']);
  expect(archive.getAttribute('aria-describedby')).toBe(screen.getByRole('tooltip').id);
  expect(document.activeElement).toBe(archive);

  fireEvent.pointerMove(rename);
  rest(150);
  expect(tips()).toEqual(['Rename chat']);

  // After a click, the tooltip stays hidden until the pointer has left the control.
  fireEvent.pointerDown(rename);
  // The timer's ID is still set after the press, so this movement starts no new delay. Only
  // leaving the control resets it.
  fireEvent.pointerMove(rename);
  rest(500);
  expect(tips()).toEqual([]);
  fireEvent.pointerLeave(rename);
  fireEvent.pointerMove(rename);
  rest(150);
  expect(tips()).toEqual(['Rename chat']);
});
