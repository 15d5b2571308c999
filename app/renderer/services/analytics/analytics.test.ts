/*
 * Checks what reaches the analytics library by replacing it with mocks and running the real module
 * against chosen window settings. Each test calls `load`, which imports a fresh module and
 * initializes it, and then inspects the recorded calls. The mocks are shared between the tests, so
 * their calls are cleared after each one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  createScriptThatDefinesWindowSettings,
  WINDOW_SETTINGS_GLOBAL,
} from '../../../shared/window-settings';
import { getAnalyticsScreen } from './screen';

const posthog = {
  init: vi.fn(),
  register: vi.fn(),
  identify: vi.fn(),
  reset: vi.fn(),
  capture: vi.fn(),
};
vi.mock('posthog-js/dist/module.full.no-external', () => ({ posthog }));

const ON = {
  VOSTREL_ANALYTICS_ENABLED: 'true',
  VOSTREL_APP_ENVIRONMENT: 'production',
  VOSTREL_ANALYTICS_HOST: 'https://stats.example',
};

/** Loads the analytics module as if it had been built with these environment variables. */
async function load(env: Record<string, string>) {
  // The module keeps its client, the last screen key and the warning flag in module variables, so
  // a cached copy would carry them into the next test.
  vi.resetModules();
  const [, settings = ''] = /= (.*);/.exec(createScriptThatDefinesWindowSettings(env)) ?? [];
  vi.stubGlobal(WINDOW_SETTINGS_GLOBAL, JSON.parse(settings));
  const analytics = await import('./analytics');
  analytics.initAnalytics();
  return analytics;
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

const view = (conversation: string | null) => ({
  ...getAnalyticsScreen('home', conversation),
  properties: { has_active_conversation: conversation !== null },
});

it('analytics reports each screen only once, without conversation IDs and local paths', async () => {
  const { trackScreenView, resetAnalytics, scrubAnalyticsEvent } = await load({
    ...ON,
    VOSTREL_ANALYTICS_KEY: 'key',
  });
  trackScreenView(view('a'));
  trackScreenView(view('a'));
  trackScreenView(view('b'));
  resetAnalytics();
  trackScreenView(view('b'));
  // Captures run only after the library's import resolves, so the test has to wait. Four views
  // give three captures: the second `a` is dropped, and the reset lets `b` count again.
  await vi.waitFor(() => expect(posthog.capture).toHaveBeenCalledTimes(3));
  expect(posthog.capture).toHaveBeenLastCalledWith(
    '$pageview',
    expect.objectContaining({ $pathname: '/chat/:conversation', screen_name: 'chat' }),
  );
  const scrub = (properties: Record<string, unknown>) =>
    scrubAnalyticsEvent({ event: 'click', properties, uuid: 'u' } as never)?.properties;
  // The last tracked screen supplies the URL, path and host, which replaces the local path. A
  // `file:` referrer is deleted instead, and the title stays.
  expect(
    scrub({ $current_url: 'file:///home/ada/x', $referrer: 'file:///home/ada', $title: 't' }),
  ).toEqual({
    $current_url: 'https://app.vostrel.localhost/chat/:conversation',
    $pathname: '/chat/:conversation',
    $host: 'app.vostrel.localhost',
    $title: 't',
  });
  expect(scrub({ $referrer: 'https://x.example' })).toMatchObject({
    $referrer: 'https://x.example',
  });
});

it.each([
  [{}, 0],
  [{ ...ON, VOSTREL_APP_ENVIRONMENT: 'staging', VOSTREL_ANALYTICS_KEY: 'key' }, 0],
  [ON, 1],
])('analytics sends nothing if the environment is %j', async (env, warnings) => {
  const analytics = await load(env);
  // `load` has already initialized the module once, so this second call shows that a missing key
  // causes one warning, not two.
  analytics.initAnalytics();
  analytics.trackScreenView(view('a'));
  analytics.identifyAnalyticsUser({ id: 'ada' });
  analytics.captureAnalyticsEvent('event', {});
  analytics.resetAnalytics();
  expect(console.warn).toHaveBeenCalledTimes(warnings);
  expect(posthog.init).not.toHaveBeenCalled();
});
