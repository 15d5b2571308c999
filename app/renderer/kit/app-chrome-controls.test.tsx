/*
 * Checks that buttons of AppChromeControls without an effect still take part in focus and
 * hovering. They are marked as disabled only with `aria-disabled`, so the tests use real keyboard
 * and pointer events.
 */
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { AppChromeControls } from './app-chrome-controls';

afterEach(cleanup);

/**
 * Starts on page 1, so that a single step back reaches page 0, where `canNavigateBack` becomes
 * false.
 */
function SecondPage({ onBack }: { onBack: () => void }) {
  const [page, setPage] = useState(1);
  return (
    <AppChromeControls
      collapsed
      onToggleCollapsed={() => {}}
      canNavigateBack={page > 0}
      onNavigateBack={() => {
        setPage(page - 1);
        onBack();
      }}
      onNavigateForward={() => {}}
    />
  );
}

it('the “Back” button keeps the keyboard focus at the first page, although it has no effect there', async () => {
  const onBack = vi.fn();
  render(<SecondPage onBack={onBack} />);
  const back = screen.getByRole('button', { name: 'Back' });
  back.focus();
  // The first Enter leads to page 0. The second one must do nothing, because the button has no
  // click handler there.
  await userEvent.keyboard('{Enter}{Enter}');
  expect(onBack).toHaveBeenCalledOnce();
  expect(document.activeElement).toBe(back);
});

it('in the settings, the sidebar can’t be collapsed, and the button’s tooltip says so', async () => {
  const onToggleCollapsed = vi.fn();
  render(
    <AppChromeControls
      collapsed={false}
      collapseDisabled
      onToggleCollapsed={onToggleCollapsed}
      onNavigateBack={() => {}}
      onNavigateForward={() => {}}
    />,
  );
  const toggle = screen.getByRole('button', { name: 'Collapse sidebar' });
  await userEvent.click(toggle);
  expect(onToggleCollapsed).not.toHaveBeenCalled();
  // The click left the pointer on the button, so it must leave before it can enter again.
  await userEvent.unhover(toggle);
  await userEvent.hover(toggle);
  expect((await screen.findByRole('tooltip')).textContent).toBe('Sidebar stays open in Settings');
});
