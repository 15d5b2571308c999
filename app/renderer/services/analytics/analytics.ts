import type {
  CaptureResult,
  PostHog,
  PostHogConfig,
  Properties,
} from 'posthog-js/dist/module.full.no-external';
import type { AuthUser } from '../../../shared/channels/auth';
import { windowSettings } from '../session/window-settings';
import type { Screen } from './screen';
import { createAnalyticsScreen, removePrivateUrls } from './scrub-event';

const SUPER_PROPERTIES = { client: 'desktop' };
/**
 * Selects elements that contain the names or texts of users and agents, because session recordings must leave them out.
 */
const RECORDING_SELECTOR = [
  '.sheet:not(.settings)',
  '.sidebar',
  '.topbar',
  '.app-modal',
  '.notifications-drawer',
  '.u-picker-panel',
  '.u-selection-bubble',
  '.tooltip',
].join(', ');

/** The analytics library, as soon as it has loaded. Null if analytics is off. */
let client: Promise<PostHog> | null = null;
let hasWarned = false;
let tracked = createAnalyticsScreen('/');
let lastScreenKey: string | null = null;

const withClient = (call: (posthog: PostHog) => void): void => {
  // Ignores errors, because the application works without analytics.
  client?.then(call).catch(() => {});
};

export const scrubAnalyticsEvent = (event: CaptureResult | null): CaptureResult | null =>
  removePrivateUrls(event, tracked);

const clientOptions = (host: string, debug: boolean): Partial<PostHogConfig> => ({
  api_host: host,
  api_transport: 'fetch',
  request_batching: true,
  autocapture: true,
  capture_dead_clicks: false,
  capture_pageleave: false,
  capture_pageview: false,
  capture_performance: false,
  get_current_url: () => tracked.url,
  mask_personal_data_properties: true,
  custom_personal_data_properties: ['code', 'ticket', 'token'],
  mask_all_element_attributes: true,
  mask_all_text: false,
  persistence: 'localStorage',
  property_denylist: ['$ip'],
  enable_recording_console_log: false,
  session_recording: {
    collectFonts: false,
    maskAllInputs: false,
    maskInputOptions: { password: true },
    blockSelector: RECORDING_SELECTOR,
    maskTextSelector: RECORDING_SELECTOR,
    slimDOMOptions: 'all',
  },
  // Disables surveys, tours and chats of the analytics service, which must not appear in the application.
  disable_surveys: true,
  disable_product_tours: true,
  disable_conversations: true,
  // Turns off the filter that drops events from crawlers, because the desktop application's user agent resembles one.
  opt_out_useragent_filter: true,
  debug,
  before_send: scrubAnalyticsEvent,
});

/**
 * Loads the library only when it is needed, because it is large and analytics is off in most builds. This variant of
 * the library loads no external scripts, which the page's security policy would block.
 */
async function loadClient(key: string, options: Partial<PostHogConfig>): Promise<PostHog> {
  const { posthog } = await import('posthog-js/dist/module.full.no-external');
  posthog.init(key, options);
  posthog.register(SUPER_PROPERTIES);
  return posthog;
}

export function initAnalytics(): void {
  const { analyticsEnabled, analyticsKey, analyticsHost, analyticsDebug } = windowSettings;
  if (client || !analyticsEnabled) return;
  if (!analyticsKey || !analyticsHost) {
    if (!hasWarned)
      console.warn('[analytics] Analytics is enabled, but its key or host is missing.');
    hasWarned = true;
    return;
  }
  client = loadClient(analyticsKey, clientOptions(analyticsHost, analyticsDebug));
  client.catch((error) => console.warn('[analytics] Analytics could not be loaded.', error));
}

/** Reports that a screen is shown. Ignores repeated reports of the same screen. */
export function trackScreenView({
  screenName,
  path,
  properties,
  screenKey,
}: Screen & { properties: Properties }): void {
  if (!client) return;
  tracked = createAnalyticsScreen(path);
  const key = screenKey ?? `${screenName}:${tracked.path}`;
  if (key === lastScreenKey) return;
  lastScreenKey = key;
  captureAnalyticsEvent('$pageview', {
    ...properties,
    $current_url: tracked.url,
    $pathname: tracked.path,
    screen_name: screenName,
  });
}

export function identifyAnalyticsUser(user: AuthUser): void {
  const { id, display_name, primary_email, profession } = user;
  withClient((posthog) =>
    posthog.identify(id, {
      ...(display_name && { display_name }),
      email: primary_email,
      name: display_name || primary_email,
      ...(profession && { profession }),
    }),
  );
}

export function resetAnalytics(): void {
  lastScreenKey = null;
  withClient((posthog) => {
    posthog.reset();
    posthog.register(SUPER_PROPERTIES);
  });
}

export function captureAnalyticsEvent(name: string, properties: Properties): void {
  withClient((posthog) => posthog.capture(name, properties));
}
