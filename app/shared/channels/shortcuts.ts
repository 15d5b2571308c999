import { createEventChannel, createEventChannelWithoutArguments } from './channel';

export const OPEN_SETTINGS_SHORTCUT_CHANNEL = 'app:open-settings-shortcut';
export const CLOSE_TAB_SHORTCUT_CHANNEL = 'app:close-tab-shortcut';

/** Where the shortcut was pressed: in the application's own page ("focused"), or in a page of the built-in browser. */
export type CloseTabShortcutTarget = 'focused' | 'side-panel';

export const openSettingsShortcut = createEventChannelWithoutArguments(
  OPEN_SETTINGS_SHORTCUT_CHANNEL,
);
export const closeTabShortcut = createEventChannel<CloseTabShortcutTarget>(
  CLOSE_TAB_SHORTCUT_CHANNEL,
);
