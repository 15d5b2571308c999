import { getWindowSettings } from '../../../shared/window-settings';

/** Set by the script that the page loads before this one. */
export const windowSettings = getWindowSettings();

export const API_BASE_URL = windowSettings.apiUrl.replace(/\/+$/, '');

/** Nothing that the service keeps has left the computer then. */
export const isServiceOnThisComputer = ['127.0.0.1', 'localhost'].includes(
  new URL(API_BASE_URL).hostname,
);
