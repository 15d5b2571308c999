import { getWindowSettings } from '../../../shared/window-settings';

/** The settings from a script that the page loads before this one. */
export const windowSettings = getWindowSettings();

export const API_BASE_URL = windowSettings.apiUrl.replace(/\/+$/, '');

/** Whether the cloud service runs on this computer. If so, its data never leaves the computer. */
export const isServiceOnThisComputer = ['127.0.0.1', 'localhost'].includes(
  new URL(API_BASE_URL).hostname,
);
