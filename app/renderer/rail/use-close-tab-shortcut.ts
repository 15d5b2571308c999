import { useEffect, useEffectEvent, useRef } from 'react';
import type { CloseTabShortcutTarget } from '../../shared/channels/shortcuts';
import { getShortcutKey } from '../../shared/shortcut-key';
import { closeTabScopeOf, getTabInstanceId } from '../kit';
import { onCloseTabShortcut } from '../services/platform/main-process';
import type { PanelTabs } from './panel-tabs';

interface CloseTabShortcutInputs {
  enabled: boolean;
  activeWorkspaceTabId: string | null;
  closeWorkspaceTab(id: string): void;
  panel: Pick<PanelTabs, 'rail'> & { close(instanceId: string): unknown };
}

const PICKER_TAB = 'new-tab';

/**
 * Handles the shortcut that closes a tab. It closes a tab of the side panel or of the window, depending on where the
 * user is working.
 */
export function useCloseTabShortcut(inputs: CloseTabShortcutInputs): void {
  /** The part of the window in which the user last clicked or moved the focus. */
  const lastScope = useRef(closeTabScopeOf(null));

  const closeTab = useEffectEvent((target: CloseTabShortcutTarget) => {
    const { enabled, activeWorkspaceTabId, closeWorkspaceTab, panel } = inputs;
    const focused = document.activeElement;
    if (!enabled || focused?.closest('[role="dialog"]')) return;
    const focusedScope = closeTabScopeOf(focused);
    const focusedTab = getTabInstanceId(focused);
    const isPanel =
      target === 'side-panel' ||
      focusedScope === 'side-panel' ||
      lastScope.current === 'side-panel';

    const { rail } = panel;
    const { tabInstances, activeInstanceId, allCollapsed } = rail.current.rail;
    if (isPanel && !allCollapsed) {
      const isTabFocused = focusedScope === 'side-panel' && focusedTab && focusedTab !== PICKER_TAB;
      const instanceId = isTabFocused ? focusedTab : activeInstanceId;
      if (!instanceId || tabInstances.length === 0) rail.setAllCollapsed(true);
      // The menu for new tabs covers the active tab, so closing that tab would surprise the user.
      else if (rail.current.isPickerOpen && !isTabFocused) rail.setPickerOpen(false);
      else panel.close(instanceId);
      return;
    }
    const tabId = (focusedScope === 'workspace' && focusedTab) || activeWorkspaceTabId;
    if (tabId) closeWorkspaceTab(tabId);
  });

  useEffect(() => {
    const rememberScope = ({ target }: Event) => {
      lastScope.current = closeTabScopeOf(target instanceof Element ? target : null);
    };
    const onKeyDown = (event: KeyboardEvent) => {
      const isCommand = (event.metaKey || event.ctrlKey) && !event.altKey && !event.shiftKey;
      if (!isCommand || getShortcutKey(event) !== 'W') return;
      event.preventDefault();
      closeTab('focused');
    };
    document.addEventListener('focusin', rememberScope, true);
    document.addEventListener('pointerdown', rememberScope, true);
    const unsubscribe = onCloseTabShortcut((target) => closeTab(target));
    if (!unsubscribe) document.addEventListener('keydown', onKeyDown);
    return () => {
      document.removeEventListener('focusin', rememberScope, true);
      document.removeEventListener('pointerdown', rememberScope, true);
      document.removeEventListener('keydown', onKeyDown);
      unsubscribe?.();
    };
  }, []);
}
