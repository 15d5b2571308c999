import { githubAddresses } from '../../base/common/github-addresses';
import {
  DEV_API_BASE_FALLBACK,
  DEV_CENTRIFUGO_FALLBACK,
  DEV_WEBSOCKET_FALLBACK,
  type Environment,
  SETTING,
} from '../../base/common/setting-names';

/** What the window must know before its first request; one built page serves every address. */
export interface WindowSettings {
  apiUrl: string;
  websocketUrl: string;
  centrifugoWebsocketUrl: string;
  applicationEnvironment: string;
  analyticsEnabled: boolean;
  analyticsHost: string | null;
  supportWidgetEnabled: boolean;
  cloudPreviewDomains: string[];
  githubHost: string;
  /** Where plans are paid; without one there is nothing to buy. */
  checkoutHost: string | null;
  /** Where payments are managed. */
  billingPortalHost: string | null;
}

export const WINDOW_SETTINGS_PATH = '/settings.js';
export const WINDOW_SETTINGS_GLOBAL = '__VOSTREL_SETTINGS__';

const readDomains = (list = '') =>
  list
    .split(',')
    .map((domain) => domain.trim().toLowerCase().replace(/\.$/, ''))
    .filter(Boolean);

export function readWindowSettings(env: Environment): WindowSettings {
  return {
    apiUrl: env[SETTING.apiUrl] || DEV_API_BASE_FALLBACK,
    websocketUrl: env[SETTING.websocketUrl] || DEV_WEBSOCKET_FALLBACK,
    centrifugoWebsocketUrl: env[SETTING.centrifugoWebsocketUrl] || DEV_CENTRIFUGO_FALLBACK,
    applicationEnvironment: env[SETTING.applicationEnvironment] || 'production',
    analyticsEnabled: env[SETTING.analyticsEnabled] === 'true',
    analyticsHost: env[SETTING.analyticsHost] || null,
    supportWidgetEnabled: env[SETTING.supportWidgetEnabled] === 'true',
    cloudPreviewDomains: readDomains(env[SETTING.cloudPreviewDomains]),
    githubHost: githubAddresses(env).host,
    checkoutHost: env[SETTING.checkoutHost] || null,
    billingPortalHost: env[SETTING.billingPortalHost] || null,
  };
}

/** The script that the page loads before all others. */
export function windowSettingsScript(env: Environment): string {
  return `window.${WINDOW_SETTINGS_GLOBAL} = ${JSON.stringify(readWindowSettings(env))};\n`;
}

/** What that script has set; a page without it takes the defaults. */
export const loadedWindowSettings = (): WindowSettings =>
  (globalThis as { [WINDOW_SETTINGS_GLOBAL]?: WindowSettings })[WINDOW_SETTINGS_GLOBAL] ??
  readWindowSettings({});
