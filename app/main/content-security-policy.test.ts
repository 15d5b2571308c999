/*
 * Checks the policy text that is built from different settings, one directive at a time. A helper
 * cuts the wanted directive out of the policy, so that each test states only the sources it is
 * about.
 */
import { describe, expect, it } from 'vitest';
import { createContentSecurityPolicy } from './content-security-policy';

const API = 'https://api.vostrel.example/v1/';

function sources(env: Record<string, string>, directive: string): string {
  const policy = createContentSecurityPolicy(API, env) ?? '';
  // The space after the name prevents a match with a longer directive name. A null policy or an
  // absent directive gives an empty string.
  return policy.split('; ').find((part) => part.startsWith(`${directive} `)) ?? '';
}

describe('the Content Security Policy', () => {
  it('allows the origins of the cloud service and its realtime connections, without duplicates', () => {
    // The two addresses differ only in their paths, so they reduce to one origin, which must be
    // listed once.
    const env = {
      VOSTREL_WS_URL: 'wss://live.vostrel.example/a',
      VOSTREL_CENTRIFUGO_WS_URL: 'wss://live.vostrel.example/b',
    };
    expect(sources(env, 'connect-src')).toBe(
      "connect-src 'self' https://api.vostrel.example wss://live.vostrel.example",
    );
    expect(sources(env, 'script-src')).toBe("script-src 'self'");
  });

  it.each([
    [{}, 'https://*.posthog.com'],
    [
      { VOSTREL_ANALYTICS_HOST: 'https://eu.posthog.com/x' },
      'https://eu.posthog.com https://*.posthog.com',
    ],
    [{ VOSTREL_ANALYTICS_HOST: 'https://stats.example' }, 'https://stats.example'],
  ])(
    'allows connections to the analytics server only in production (settings: %j)',
    (host, expected) => {
      const on = {
        VOSTREL_ANALYTICS_ENABLED: 'true',
        VOSTREL_SUPPORT_WIDGET_ENABLED: 'true',
        ...host,
      };
      expect(sources({ ...on, VOSTREL_APP_ENVIRONMENT: 'production' }, 'connect-src')).toMatch(
        new RegExp(` ${expected.replace(/[.*]/g, '\\$&')} https: wss:$`),
      );
      expect(sources({ ...on, VOSTREL_APP_ENVIRONMENT: 'staging' }, 'connect-src')).not.toContain(
        expected,
      );
    },
  );

  it('is null during development', () => {
    expect(createContentSecurityPolicy(API, { VOSTREL_RUN_MODE: 'development' })).toBeNull();
  });
});
