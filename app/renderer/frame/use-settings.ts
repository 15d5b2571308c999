import { useEffect, useEffectEvent, useState } from 'react';
import type { ReconnectRequest, SettingsSectionId, SettingsSectionLink } from '../regions';
import { openPage, returnToChat } from './selection/selection';
import type { SelectionOwner } from './selection/selection-owner';

/** Where the user is in the settings, and the ways into them and out again. */
export function useSettings(owner: SelectionOwner) {
  const [section, setSection] = useState<SettingsSectionId>('account');
  const [reconnectRequest, setReconnectRequest] = useState<ReconnectRequest | null>(null);

  const openSettings = (target?: SettingsSectionLink) => {
    setSection(target === 'chatgpt-reconnect' ? 'api-keys' : (target ?? 'account'));
    if (target === 'chatgpt-reconnect') {
      setReconnectRequest((last) => ({
        id: (last?.id ?? 0) + 1,
        onHandled: () => setReconnectRequest(null),
      }));
    }
    owner.take((current) => openPage(current, 'settings'));
  };

  // A page in the in-app browser has the keys: the main process then hears the shortcut.
  const answerShortcut = useEffectEvent(() => openSettings());
  useEffect(() => window.DesktopBridge?.onOpenSettingsShortcut?.(() => answerShortcut()), []);

  return {
    openSettings,
    section,
    onSectionChange: setSection,
    reconnectRequest,
    onBackToChat: () => owner.take(returnToChat),
  };
}
