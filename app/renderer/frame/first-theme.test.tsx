/*
 * Checks that the startup script sets the same `data-theme` as `ThemeRoot` did for the same stored
 * mode and system preference.
 */
import { cleanup, render, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ThemeRoot, useTheme } from '../kit';
import script from './public/first-theme.js?raw';

afterEach(() => {
  cleanup();
  localStorage.clear();
  vi.unstubAllGlobals();
});

function Choose({ mode }: { mode: 'light' | 'dark' | 'system' }) {
  const { themeMode, setThemeMode } = useTheme();
  // Waits for a microtask because state of another component must not be set during rendering.
  // Once the modes match, nothing more is scheduled.
  if (themeMode !== mode) queueMicrotask(() => setThemeMode(mode));
  return <p>{themeMode}</p>;
}

it.each([
  ['light', true],
  ['dark', false],
  ['system', true],
  ['system', false],
] as const)(
  'at startup, applies the theme for the stored mode %s (operating system uses a dark theme: %s)',
  async (mode, isDark) => {
    vi.stubGlobal('matchMedia', () => ({
      matches: isDark,
      addEventListener: () => {},
      removeEventListener: () => {},
    }));
    const { findByText } = render(
      <ThemeRoot>
        <Choose mode={mode} />
      </ThemeRoot>,
    );
    await findByText(mode);
    await waitFor(() => expect(localStorage.getItem('vostrel.theme.mode')).toBe(mode));
    const { dataset } = document.documentElement;
    const kept = dataset.theme;
    // Overwrites the value from `ThemeRoot`, so the comparison passes only if the script sets it
    // again.
    dataset.theme = 'unset';
    new Function(script)();
    expect(dataset.theme).toBe(kept);
  },
);
