import { useCallback, useEffect, useState } from 'react';
import type { SettingsSectionLink } from '../screen-interfaces';
import { onOpenSettingsShortcut } from '../services/platform/main-process';
import type { ReconnectRequest, SettingsSectionId } from '../settings/settings-page-props';
import { getSelectionAfterReturnToChat, getSelectionForPage } from './selection/selection';
import type { SelectionStore } from './selection/selection-owner';

const SECTIONS: Record<SettingsSectionLink, SettingsSectionId> = {
  'api-keys': 'api-keys',
  billing: 'billing',
  'chatgpt-reconnect': 'api-keys',
  'github-integration': 'code-backup',
};

/** Manages the open section of the settings, and returns functions to open and close them. */
export function useSettingsNavigation(selectionStore: SelectionStore) {
  const [section, setSection] = useState<SettingsSectionId>('account');
  const [reconnectRequest, setReconnectRequest] = useState<ReconnectRequest | null>(null);

  const openSettings = useCallback(
    (target?: SettingsSectionLink) => {
      setSection(target ? SECTIONS[target] : 'account');
      if (target === 'chatgpt-reconnect') {
        setReconnectRequest((last) => ({
          id: (last?.id ?? 0) + 1,
          onHandled: () => setReconnectRequest(null),
        }));
      }
      selectionStore.applyChange((current) => getSelectionForPage(current, 'settings'));
    },
    [selectionStore],
  );

  // Opens the settings when the main process reports the keyboard shortcut. Only the main process receives it while a
  // page in the built-in browser has the focus.
  useEffect(() => onOpenSettingsShortcut(() => openSettings()), [openSettings]);

  return {
    openSettings,
    section,
    onSectionChange: setSection,
    reconnectRequest,
    onBackToChat: () => selectionStore.applyChange(getSelectionAfterReturnToChat),
  };
}
