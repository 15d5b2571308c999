import { describe, expect, it } from 'vitest';
import {
  redactUrl,
  resolveAppDisplayName,
  resolveAppProtocolScheme,
  resolveBuildIdentity,
  resolveReleaseChannel,
  resolveReleaseConfiguration,
} from './release-configuration';

const FEED = 'VOSTREL_PRODUCTION_UPDATE_FEED_URL';

it.each([
  [{ VOSTREL_RELEASE_CHANNEL: ' Dev ' }, 'development'],
  [{ VOSTREL_RELEASE_CHANNEL: 'STAGING' }, 'staging'],
  [{ VOSTREL_RELEASE_CHANNEL: ' ', VOSTREL_APP_ENVIRONMENT: 'staging' }, 'staging'],
  [{ VOSTREL_APP_ENVIRONMENT: 'qa' }, 'production'],
  [{}, 'production'],
])('the environment variables %j select the release channel “%s”', (env, channel) => {
  expect(resolveReleaseChannel(env)).toBe(channel);
});

describe('the release configuration', () => {
  it('rejects an unknown release channel', () => {
    expect(() => resolveReleaseChannel({ VOSTREL_RELEASE_CHANNEL: ' Prod' })).toThrow(
      'Unsupported release channel "prod". Expected production, staging, or development.',
    );
  });

  it('ignores a custom product name in production', () => {
    const env = { VOSTREL_PRODUCT_NAME: 'Other', VOSTREL_APP_ID: 'my.id' };
    expect(resolveReleaseConfiguration(env)).toMatchObject({
      productName: 'Vostrel',
      appId: 'my.id',
    });
    expect(
      resolveReleaseConfiguration({ ...env, VOSTREL_RELEASE_CHANNEL: 'staging', [FEED]: 'bad' }),
    ).toMatchObject({ productName: 'Other', productionUpdateFeedUrl: null });
  });

  it.each([
    ['updates', /must be an absolute HTTPS URL\.$/],
    ['http://updates.example', /must use HTTPS\.$/],
    ['https://me@updates.example', /must not include credentials, query, or fragment\.$/],
  ])('rejects the update feed %s', (feed, message) => {
    expect(() => resolveReleaseConfiguration({ [FEED]: feed })).toThrow(message);
  });

  it('removes trailing slashes from the update feed', () => {
    const { productionUpdateFeedUrl } = resolveReleaseConfiguration({
      [FEED]: ' https://u.example/a/// ',
    });
    expect(productionUpdateFeedUrl).toBe('https://u.example/a');
  });
});

it('an unpackaged application has the name and link scheme of the development version', () => {
  const env = { VOSTREL_RELEASE_CHANNEL: 'staging', VOSTREL_PACKAGED: '0' };
  expect(resolveAppDisplayName(false, env)).toBe('Vostrel Dev');
  expect(resolveAppProtocolScheme(env)).toBe('vostrel-dev');
  expect(resolveAppProtocolScheme({ ...env, VOSTREL_PACKAGED: '1' })).toBe('vostrel-staging');
});

it('resolveBuildIdentity shortens the commit hash to seven characters', () => {
  expect(resolveBuildIdentity({ VOSTREL_SOURCE_SHA: ' 0123456789 ' }).shortSourceSha).toBe(
    '0123456',
  );
  expect(resolveBuildIdentity({}).shortSourceSha).toBeNull();
});

it('redactUrl removes credentials, query and fragment from an address', () => {
  expect(redactUrl('https://user:pass@api.example:8443/v1?token=x#y')).toBe(
    'https://api.example:8443/v1',
  );
  expect(redactUrl('not a url')).toBe('not a url');
  expect(redactUrl('')).toBeNull();
});
