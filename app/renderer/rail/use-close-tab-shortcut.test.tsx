/*
 * Exercises the close-tab shortcut against a real side panel store and a small page with a chat, a
 * panel and a dialog. Each press first moves the focus, which the hook records, and the
 * expectations depend on the tabs and panel state left by earlier presses.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { SidePanelStore } from './state/rail-owner';
import { useCloseTabShortcut } from './use-close-tab-shortcut';

const closeWorkspaceTab = vi.fn();

function Window({ rail }: { rail: SidePanelStore }) {
  const close = (instanceId: string) => rail.dispatch({ type: 'closeInstance', instanceId });
  const panel = { rail, close };
  useCloseTabShortcut({ enabled: true, activeWorkspaceTabId: 'shop', closeWorkspaceTab, panel });
  return (
    <>
      <button type="button">Chat</button>
      <div data-close-tab-scope="side-panel">
        <button type="button">Panel</button>
        <button type="button" data-side-panel-tab-instance-id="new-tab">
          Picker
        </button>
      </div>
      <div role="dialog">
        <button type="button">Dialog</button>
      </div>
    </>
  );
}

it('the shortcut for closing a tab closes one in the side panel or in the window, depending on the last click', () => {
  const rail = new SidePanelStore(null);
  render(<Window rail={rail} />);
  const pressIn = (name: string) => {
    screen.getByText(name).focus();
    // The event goes to the body, so the hook has to find the place through the focused element.
    act(() => void fireEvent.keyDown(document.body, { key: 'w', ctrlKey: true }));
  };
  const tabs = () => rail.current.rail.tabInstances.map(({ tabId }) => tabId);
  rail.openTab('files');
  rail.openTab('changes');

  pressIn('Dialog');
  rail.setPickerOpen(true);
  // With the picker open, this press only closes the picker; the next one closes the active tab.
  pressIn('Panel');
  expect(rail.current.isPickerOpen).toBe(false);
  expect(tabs()).toEqual(['files', 'changes']);
  pressIn('Panel');
  expect(tabs()).toEqual(['files']);
  expect(closeWorkspaceTab).not.toHaveBeenCalled();
  pressIn('Chat');
  expect(closeWorkspaceTab.mock.calls).toEqual([['shop']]);

  pressIn('Panel');
  // Closing the last tab leaves the panel open but empty, so one more press is needed to collapse
  // it.
  expect(rail.current.rail.allCollapsed).toBe(false);
  pressIn('Picker');
  expect(rail.current.rail.allCollapsed).toBe(true);
  // A collapsed panel no longer takes the shortcut, even with the focus inside it, so the window's
  // tab is closed.
  pressIn('Panel');
  expect(closeWorkspaceTab).toHaveBeenCalledTimes(2);
});
