import {
  readWindowSettings,
  WINDOW_SETTINGS_GLOBAL,
  type WindowSettings,
} from '../../../shared/window-settings';

/** Set by the script that the page loads before this one; a bare page takes the defaults. */
export const windowSettings: WindowSettings =
  (globalThis as { [WINDOW_SETTINGS_GLOBAL]?: WindowSettings })[WINDOW_SETTINGS_GLOBAL] ??
  readWindowSettings({});

export const API_BASE_URL = windowSettings.apiUrl.replace(/\/+$/, '');
