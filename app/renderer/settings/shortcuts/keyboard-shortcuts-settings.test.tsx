/*
 * Checks the shortcut search on plain rows first, then the rendered section with simulated clicks
 * and key presses. A listener on the document stands for the rest of the window, so it counts the
 * keys that get past the section's own handlers. The component test for recording reads the
 * shortcuts back with `readKeyboardShortcuts`, which shows what a recording or a reset has stored.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { readKeyboardShortcuts } from '../../composer/shortcuts/keyboard-shortcuts';
import { PlatformProvider } from '../../services/platform/platform-provider';
import type { SettingsSectionProps } from '../settings-section';
import { KeyboardShortcutsSettings } from './keyboard-shortcuts-settings';
import {
  applicationShortcutRows,
  createCustomShortcutRows,
  filterShortcuts,
} from './shortcut-rows';

const pressedInWindow = vi.fn();
document.addEventListener('keydown', pressedInWindow);
afterEach(() => {
  cleanup();
  localStorage.clear();
  pressedInWindow.mockClear();
});

// Key names are searched along with the texts. “command plus” finds nothing because the names are
// joined by spaces, without “plus”. “command” finds nothing off a Mac, where the primary key has
// another name.
it.each([
  ['  ESCAPE ', false, ['cancel-dictation']],
  ['command plus', true, []],
  ['command ,', true, ['open-settings']],
  ['command', false, []],
  ['control shift', false, ['composer']],
  ['control shift', true, ['composer']],
  ['dictation', false, ['dictation', 'cancel-dictation']],
])('the search for %j (on a Mac: %s) finds the shortcuts %j', (query, isMac, found) => {
  const rows = [...createCustomShortcutRows(), ...applicationShortcutRows];
  expect(filterShortcuts(rows, query, isMac).map(({ id }) => id)).toEqual(found);
});

const draw = (active: boolean) => (
  <PlatformProvider>
    <KeyboardShortcutsSettings {...({ active } as SettingsSectionProps)} />
  </PlatformProvider>
);
const recorder = () => screen.getByRole('textbox', { name: /^Press keys for/ });
const change = (label: string) =>
  fireEvent.click(screen.getByRole('button', { name: `Change ${label} shortcut` }));

it('while the user records a keyboard shortcut, the pressed keys trigger nothing else in the window', () => {
  const { rerender } = render(draw(true));
  screen.getByRole('img', { name: 'Control plus Shift plus L' });
  change('Focus message composer');
  expect(document.activeElement).toBe(recorder());
  // Shift alone isn't a complete combination, so the recorder must still be there for the next
  // key.
  fireEvent.keyDown(recorder(), { key: 'Shift', shiftKey: true });
  // Escape is recorded as a shortcut and doesn't cancel. `fireEvent` returns false because the
  // recorder prevents the key's default action.
  expect(fireEvent.keyDown(recorder(), { key: 'Escape' })).toBe(false);
  expect(readKeyboardShortcuts().composer).toEqual({ modifiers: [], key: 'Esc' });
  expect(pressedInWindow).not.toHaveBeenCalled();
  expect(document.activeElement?.getAttribute('aria-label')).toMatch(/^Change Focus/);

  change('Start or stop dictation');
  // Leaving the section ends the recording, and coming back must not resume it.
  rerender(draw(false));
  rerender(draw(true));
  expect(screen.queryByRole('textbox', { name: /^Press keys for/ })).toBeNull();

  fireEvent.click(screen.getByRole('button', { name: 'Reset' }));
  expect(readKeyboardShortcuts().composer.key).toBe('L');
});

it('says when no shortcuts are found, and lets the user clear the search', () => {
  render(draw(true));
  const search = screen.getByRole('searchbox');
  fireEvent.change(search, { target: { value: ' xyz ' } });
  // Keys typed into the search field must not trigger shortcuts of the window either.
  fireEvent.keyDown(search, { key: 'n', ctrlKey: true });
  expect(pressedInWindow).not.toHaveBeenCalled();
  screen.getByText('No shortcuts match “xyz”. Try a different search.');
  fireEvent.click(screen.getByRole('button', { name: 'Clear search' }));
  expect(document.activeElement).toBe(search);
  screen.getByText('Focus message composer');
});
