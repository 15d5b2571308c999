import { getGitHubAddresses } from '../../base/common/github-addresses';
import {
  DEV_API_BASE_FALLBACK,
  DEV_CENTRIFUGO_FALLBACK,
  DEV_WEBSOCKET_FALLBACK,
  type Environment,
  SETTING,
} from '../../base/common/setting-names';
import { isAnalyticsOn, isSupportWidgetOn } from './third-party-services';

const SUPPORT_WIDGET_SCRIPT_FALLBACK = 'https://widget.intercom.io/widget/';

/**
 * The settings that the page needs before its first request. They are not part of the build, so that the same
 * build works with any cloud service.
 */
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
  /** The host of the checkout page for paid plans. Without it, no plans are sold. */
  checkoutHost: string | null;
  /** The host of the page where users manage their payments. */
  billingPortalHost: string | null;
}

export const WINDOW_SETTINGS_PATH = '/settings.js';
export const WINDOW_SETTINGS_GLOBAL = '__VOSTREL_SETTINGS__';

const readDomains = (list = '') =>
  list
    .split(',')
    .map((domain) => domain.trim().toLowerCase().replace(/\.$/, ''))
    .filter(Boolean);

/**
 * Reads the page's settings from environment variables. If one is missing, uses a default value or turns off the
 * feature.
 */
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
    githubHost: getGitHubAddresses(env).host,
    checkoutHost: env[SETTING.checkoutHost] || null,
    billingPortalHost: env[SETTING.billingPortalHost] || null,
  };
}

/** Returns the script that stores the settings in a global variable. The page loads it before all other scripts. */
export function createScriptThatDefinesWindowSettings(env: Environment): string {
  return `window.${WINDOW_SETTINGS_GLOBAL} = ${JSON.stringify(readWindowSettings(env))};\n`;
}

/** Returns the settings from the global variable, or the defaults if the script has not been loaded. */
export const getWindowSettings = (): WindowSettings =>
  (globalThis as { [WINDOW_SETTINGS_GLOBAL]?: WindowSettings })[WINDOW_SETTINGS_GLOBAL] ??
  readWindowSettings({});
