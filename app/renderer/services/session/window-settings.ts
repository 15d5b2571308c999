import { loadedWindowSettings } from '../../../shared/window-settings';

/** Set by the script that the page loads before this one. */
export const windowSettings = loadedWindowSettings();

export const API_BASE_URL = windowSettings.apiUrl.replace(/\/+$/, '');
