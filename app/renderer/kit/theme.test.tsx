/*
 * Tests the theme through a small button that shows the resolved theme and switches to system mode
 * when clicked. A stubbed `matchMedia` stands in for the operating system: tests set
 * `systemIsDark`, then call the captured listener to announce the change. Results are read from
 * the button, the document's marks, the storage and the callback.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ThemeRoot, useTheme } from './theme';

let systemIsDark = false;
/**
 * Replaced by the listener that the theme code registers, so that a test can fire the change event
 * by hand.
 */
let changeScheme = () => {};
const onModeChange = vi.fn();

beforeEach(() => {
  systemIsDark = false;
  // `matches` is a getter, so a query object that was created earlier still reports the current
  // value of `systemIsDark`.
  vi.stubGlobal('matchMedia', () => ({
    get matches() {
      return systemIsDark;
    },
    addEventListener: (_type: string, listener: () => void) => {
      changeScheme = listener;
    },
    removeEventListener: () => {},
  }));
});

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  localStorage.clear();
  onModeChange.mockClear();
});

function Choice() {
  const { resolvedTheme, setThemeMode } = useTheme();
  return (
    <button type="button" onClick={() => setThemeMode('system')}>
      {resolvedTheme}
    </button>
  );
}

const marks = () =>
  [document.documentElement, document.body].map((element) => [
    element.classList.contains('dark'),
    element.dataset.theme,
  ]);

it('the window starts in light mode, and uses the operating system’s theme if the user chooses that', () => {
  systemIsDark = true;
  // An unknown stored mode counts as light, although the system is dark here. The effect after
  // mounting then overwrites it in the storage.
  localStorage.setItem('vostrel.theme.mode', 'blue');
  render(
    <ThemeRoot onModeChange={onModeChange}>
      <Choice />
    </ThemeRoot>,
  );
  expect(marks()).toEqual([
    [false, 'light'],
    [false, 'light'],
  ]);
  expect(localStorage.getItem('vostrel.theme.mode')).toBe('light');

  act(() => screen.getByRole('button', { name: 'light' }).click());
  expect(marks()).toEqual([
    [true, 'dark'],
    [true, 'dark'],
  ]);

  systemIsDark = false;
  // Changing the variable notifies nobody. Only this call makes the hook read the scheme again.
  act(() => changeScheme());
  expect(screen.getByRole('button').textContent).toBe('light');
  expect(marks()[0]).toEqual([false, 'light']);
  // The callback gets the chosen mode, not the resulting theme.
  expect(onModeChange.mock.calls).toEqual([['light'], ['system']]);
});

it('the window uses light mode if the browser’s storage is unavailable', () => {
  vi.spyOn(Storage.prototype, 'getItem').mockImplementation(() => {
    throw new Error('denied');
  });
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('denied');
  });
  render(
    <ThemeRoot>
      <Choice />
    </ThemeRoot>,
  );
  expect(screen.getByRole('button').textContent).toBe('light');
  vi.restoreAllMocks();
});

it('the hook for the theme throws an error outside of ThemeRoot', () => {
  // React also logs errors thrown while rendering, which would clutter the test output.
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(() => render(<Choice />)).toThrow('useTheme must be used inside <ThemeRoot>');
  log.mockRestore();
});
