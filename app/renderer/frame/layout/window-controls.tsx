/*
 * Passes the sidebar's state and the history's state to one group of buttons, and places the
 * update and notification elements after it.
 */
import type { ReactNode } from 'react';
import { AppChromeControls } from '../../kit';
import type { HistoryControls } from '../../services/navigation/route-history';
import { getLabelsForOperatingSystem } from '../../services/platform/system-terms';
import type { SidebarVisibility } from './app-shell-layout';

/**
 * Wrapped in a function because the browser's `back` fails when it is called without its `history`
 * object.
 */
const back = () => window.history.back();
const forward = () => window.history.forward();

/** The buttons for the sidebar, the history, updates and notifications, at the top of the window. */
export function WindowControls({
  shell,
  historyControls,
  update,
  notifications,
}: {
  shell: SidebarVisibility;
  /**
   * Spread after `shell`, so a property with the same name in both would take its value from here.
   */
  historyControls: HistoryControls;
  update: ReactNode;
  notifications: ReactNode;
}) {
  return (
    <div className="chrome-cluster">
      <AppChromeControls
        {...shell}
        collapseShortcut={getLabelsForOperatingSystem().shortcut('B')}
        onToggleCollapsed={shell.toggleCollapsed}
        {...historyControls}
        onNavigateBack={back}
        onNavigateForward={forward}
      />
      {update}
      {notifications}
    </div>
  );
}
