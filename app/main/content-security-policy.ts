/*
 * Builds the Content Security Policy as one string from the API address and the settings. Each
 * directive gets a list of sources, to which the analytics and support widget sources are added
 * only if those services are on. The lists may contain unset settings and duplicates, which are
 * removed when they are joined at the end.
 */
import {
  DEV_CENTRIFUGO_FALLBACK,
  DEV_WEBSOCKET_FALLBACK,
  type Environment,
  isDevelopmentRun,
  SETTING,
} from '../../base/common/setting-names';
import { isAnalyticsOn, isSupportWidgetOn } from '../shared/third-party-services';

const ANALYTICS_DOMAIN = 'posthog.com';
const ANALYTICS_WILDCARD = `https://*.${ANALYTICS_DOMAIN}`;

/** Returns the origin of a URL, or the value itself if it isn't a valid URL. */
function originOf(value: string): string {
  if (!URL.canParse(value)) return value;
  const { protocol, host } = new URL(value);
  return `${protocol}//${host}`;
}

function resolvePostHogSources(env: Environment): string[] {
  if (!isAnalyticsOn(env)) return [];
  const host = env[SETTING.analyticsHost]?.trim();
  if (!host) return [ANALYTICS_WILDCARD];
  return [originOf(host), ...(host.includes(`.${ANALYTICS_DOMAIN}`) ? [ANALYTICS_WILDCARD] : [])];
}

/** Returns the Content Security Policy for the window's pages, or null during development. */
export function createContentSecurityPolicy(apiBaseUrl: string, env: Environment): string | null {
  if (isDevelopmentRun(env)) return null;
  const supportWidgetSources = isSupportWidgetOn(env) ? ['https:'] : [];
  // A scheme without a host allows every server that is reached through that scheme.
  const supportWidgetConnections = isSupportWidgetOn(env) ? ['https:', 'wss:'] : [];
  const directives: Record<string, (string | undefined)[]> = {
    'default-src': ["'self'"],
    'script-src': ["'self'", ...supportWidgetSources],
    'style-src': ["'self'", "'unsafe-inline'", env[SETTING.webFontStylesOrigin]],
    'font-src': ["'self'", env[SETTING.webFontFilesOrigin], ...supportWidgetSources],
    'img-src': ["'self'", 'data:', 'blob:'],
    'frame-src': ["'self'", 'blob:', ...supportWidgetSources],
    'child-src': ["'self'", 'blob:', ...supportWidgetSources],
    'worker-src': ["'self'", ...supportWidgetSources],
    'media-src': ["'self'", 'blob:', ...supportWidgetSources],
    'form-action': ["'self'", ...supportWidgetSources],
    'connect-src': [
      "'self'",
      originOf(apiBaseUrl),
      originOf(env[SETTING.websocketUrl] || DEV_WEBSOCKET_FALLBACK),
      originOf(env[SETTING.centrifugoWebsocketUrl] || DEV_CENTRIFUGO_FALLBACK),
      env[SETTING.objectStorageOrigin],
      ...resolvePostHogSources(env),
      ...supportWidgetConnections,
    ],
  };
  return Object.entries(directives)
    .map(([name, sources]) => [name, ...new Set(sources.filter(Boolean))].join(' '))
    .join('; ');
}
