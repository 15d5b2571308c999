/*
 * Tests the app shell in a rendered page, with `localStorage` as the only state carried from one
 * mount to the next. `open` mounts the shell and returns functions that read the sidebar element
 * afresh on each call, so that one result can be checked before and after a key press.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { AppShellLayout } from './app-shell-layout';

afterEach(() => {
  cleanup();
  localStorage.clear();
});

function open() {
  render(
    <PlatformProvider>
      <AppShellLayout sidebarHeader={() => null} sidebar="Chats" topBar={() => null}>
        <textarea onKeyDown={(event) => event.preventDefault()} />
      </AppShellLayout>
    </PlatformProvider>,
  );
  const sidebar = screen.getByLabelText('Sidebar');
  return {
    width: () => sidebar.style.getPropertyValue('--app-sidebar-width'),
    isCollapsed: () => sidebar.hasAttribute('inert'),
  };
}

// Text that isn't a positive number gives the default of 272. Other widths are rounded and then
// limited to 240 to 400, so 250.6 becomes 251 and 100 becomes 240.
it.each([
  ['500', 400],
  ['100', 240],
  ['250.6', 251],
  ['0', 272],
  ['-5', 272],
  ['wide', 272],
  [null, 272],
])('a stored sidebar width of %s is corrected to %d pixels', (stored, width) => {
  if (stored !== null) localStorage.setItem('vostrel.sidebar.width.v3', stored);
  expect(open().width()).toBe(`${width}px`);
  expect(localStorage.getItem('vostrel.sidebar.width.v3')).toBe(String(width));
});

it('toggles the sidebar with a shortcut unless an editor uses it, and keeps its state after a restart', () => {
  const first = open();
  expect(document.documentElement.dataset.platform).toBe('other');
  // The text area cancels this key press, which marks the shortcut as used by the editor.
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'b', ctrlKey: true });
  expect(first.isCollapsed()).toBe(false);
  // `fireEvent` returns false when a handler has called `preventDefault`, so this also proves that
  // the shell took the key.
  expect(fireEvent.keyDown(document, { key: 'B', metaKey: true })).toBe(false);
  expect(first.isCollapsed()).toBe(true);
  expect(screen.queryByRole('button', { name: 'Resize sidebar' })).toBeNull();
  cleanup();
  expect(document.documentElement.dataset.platform).toBeUndefined();
  // `cleanup` unmounts the shell but leaves `localStorage` alone, so this mount reads the stored
  // state.
  const second = open();
  expect(second.isCollapsed()).toBe(true);
  fireEvent.keyDown(document, { key: 'b', ctrlKey: true });
  expect([second.isCollapsed(), localStorage.getItem('vostrel.sidebar.collapsed')]).toEqual([
    false,
    '0',
  ]);
});
