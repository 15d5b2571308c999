import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ShortcutTooltip } from './shortcut-tooltip';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const tips = () => screen.queryAllByRole('tooltip').map(({ textContent }) => textContent);

it('shows one at a time, for the pointer that stays and for the keyboard, on the same control', () => {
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

  // The pointer only passes by.
  fireEvent.pointerMove(archive);
  rest(50);
  fireEvent.pointerLeave(archive);
  rest(500);
  expect(tips()).toEqual([]);

  vi.spyOn(archive, 'matches').mockReturnValue(true);
  act(() => archive.focus());
  expect(tips()).toEqual(['Archive chat']);
  expect(archive.getAttribute('aria-describedby')).toBe(screen.getByRole('tooltip').id);
  expect(document.activeElement).toBe(archive);

  fireEvent.pointerMove(rename);
  rest(150);
  expect(tips()).toEqual(['Rename chat']);

  // A press ends it until the pointer comes again.
  fireEvent.pointerDown(rename);
  fireEvent.pointerMove(rename);
  rest(500);
  expect(tips()).toEqual([]);
  fireEvent.pointerLeave(rename);
  fireEvent.pointerMove(rename);
  rest(150);
  expect(tips()).toEqual(['Rename chat']);
});
