import { githubAddresses } from '../../base/common/github-addresses';
import {
  DEV_API_BASE_FALLBACK,
  DEV_CENTRIFUGO_FALLBACK,
  DEV_WEBSOCKET_FALLBACK,
  type Environment,
  SETTING,
} from '../../base/common/setting-names';
import { isAnalyticsOn, isSupportWidgetOn } from './outside-services';

const SUPPORT_WIDGET_SCRIPT_FALLBACK = 'https://widget.intercom.io/widget/';

/** What the window must know before its first request; one built page serves every address. */
export interface WindowSettings {
  apiUrl: string;
  websocketUrl: string;
  centrifugoWebsocketUrl: string;
  applicationEnvironment: string;
  analyticsEnabled: boolean;
  analyticsHost: string | null;
  analyticsKey: string | null;
  analyticsDebug: boolean;
  supportWidgetEnabled: boolean;
  supportWidgetId: string | null;
  supportWidgetScriptUrl: string;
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
    analyticsEnabled: isAnalyticsOn(env),
    analyticsHost: env[SETTING.analyticsHost] || null,
    analyticsKey: env[SETTING.analyticsKey] || null,
    analyticsDebug: env[SETTING.analyticsDebug] === 'true',
    supportWidgetEnabled: isSupportWidgetOn(env),
    supportWidgetId: env[SETTING.supportWidgetId] || null,
    supportWidgetScriptUrl: env[SETTING.supportWidgetScriptUrl] || SUPPORT_WIDGET_SCRIPT_FALLBACK,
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
