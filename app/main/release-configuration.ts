import {
  APPLICATION_ID,
  DEV_API_BASE_FALLBACK,
  type Environment,
  SETTING,
} from '../../base/common/setting-names';

export type ReleaseChannel = 'production' | 'staging' | 'development';

export interface ReleaseConfiguration {
  channel: ReleaseChannel;
  productName: string;
  appId: string;
  productionUpdateFeedUrl: string | null;
}

export interface BuildIdentity {
  candidateTag: string | null;
  sourceSha: string | null;
  shortSourceSha: string | null;
  baseCandidateTag: string | null;
  baseSourceSha: string | null;
}

export const RELEASE_CONFIGURATIONS: Record<ReleaseChannel, ReleaseConfiguration> = {
  production: {
    channel: 'production',
    productName: 'Vostrel',
    appId: APPLICATION_ID,
    productionUpdateFeedUrl: null,
  },
  staging: {
    channel: 'staging',
    productName: 'Vostrel Staging',
    appId: `${APPLICATION_ID}.staging`,
    productionUpdateFeedUrl: null,
  },
  development: {
    channel: 'development',
    productName: 'Vostrel Dev',
    appId: `${APPLICATION_ID}.dev`,
    productionUpdateFeedUrl: null,
  },
};

/**
 * Variables that a build can set in its settings file. Any that the file omits are removed from the environment,
 * because they may be left over from the previously installed version.
 */
export const PACKAGED_BUILD_METADATA_KEYS = [
  'VOSTREL_CANDIDATE_TAG',
  'VOSTREL_SOURCE_SHA',
  'VOSTREL_BASE_CANDIDATE_TAG',
  'VOSTREL_BASE_SOURCE_SHA',
] as const;

const PROTOCOL_SCHEMES: Record<ReleaseChannel, string> = {
  production: 'vostrel',
  staging: 'vostrel-staging',
  development: 'vostrel-dev',
};

export function optionalTrimmed(value: string | null | undefined): string | null {
  return value?.trim() || null;
}

function parseReleaseChannel(value: string | undefined): ReleaseChannel | null {
  const name = value?.trim().toLowerCase() ?? '';
  if (name === 'dev') return 'development';
  return Object.hasOwn(RELEASE_CONFIGURATIONS, name) ? (name as ReleaseChannel) : null;
}

export function resolveReleaseChannel(env: Environment = process.env): ReleaseChannel {
  const explicit = optionalTrimmed(env.VOSTREL_RELEASE_CHANNEL)?.toLowerCase();
  if (!explicit) return parseReleaseChannel(env[SETTING.applicationEnvironment]) ?? 'production';
  const channel = parseReleaseChannel(explicit);
  if (channel) return channel;
  throw new Error(
    `Unsupported release channel "${explicit}". Expected production, staging, or development.`,
  );
}

/**
 * Returns the address of the update server for production builds, or null if none is set. Throws if it isn't a plain
 * HTTPS URL.
 */
export function resolveProductionUpdateFeedUrl(env: Environment = process.env): string | null {
  const feed = optionalTrimmed(env.VOSTREL_PRODUCTION_UPDATE_FEED_URL);
  if (!feed) return null;
  if (!URL.canParse(feed)) {
    throw new Error('VOSTREL_PRODUCTION_UPDATE_FEED_URL must be an absolute HTTPS URL.');
  }
  const url = new URL(feed);
  if (url.protocol !== 'https:') {
    throw new Error('VOSTREL_PRODUCTION_UPDATE_FEED_URL must use HTTPS.');
  }
  if (url.username || url.password || url.search || url.hash) {
    throw new Error(
      'VOSTREL_PRODUCTION_UPDATE_FEED_URL must not include credentials, query, or fragment.',
    );
  }
  return feed.replace(/\/+$/, '');
}

export function resolveReleaseConfiguration(env: Environment = process.env): ReleaseConfiguration {
  const defaults = RELEASE_CONFIGURATIONS[resolveReleaseChannel(env)];
  const isProduction = defaults.channel === 'production';
  return {
    channel: defaults.channel,
    productName:
      (!isProduction && optionalTrimmed(env.VOSTREL_PRODUCT_NAME)) || defaults.productName,
    appId: optionalTrimmed(env.VOSTREL_APP_ID) ?? defaults.appId,
    productionUpdateFeedUrl: isProduction ? resolveProductionUpdateFeedUrl(env) : null,
  };
}

export function resolveBuildIdentity(env: Environment = process.env): BuildIdentity {
  const sourceSha = optionalTrimmed(env.VOSTREL_SOURCE_SHA);
  return {
    candidateTag: optionalTrimmed(env.VOSTREL_CANDIDATE_TAG),
    sourceSha,
    shortSourceSha: sourceSha?.slice(0, 7) ?? null,
    baseCandidateTag: optionalTrimmed(env.VOSTREL_BASE_CANDIDATE_TAG),
    baseSourceSha: optionalTrimmed(env.VOSTREL_BASE_SOURCE_SHA),
  };
}

/** Returns the application's name, which is also the name of the default user-data folder. */
export function resolveAppDisplayName(isPackaged: boolean, env: Environment = process.env): string {
  return isPackaged
    ? resolveReleaseConfiguration(env).productName
    : RELEASE_CONFIGURATIONS.development.productName;
}

/** Returns the scheme of the links that open this application. */
export function resolveAppProtocolScheme(env: Environment = process.env): string {
  const isUnpackaged = env[SETTING.packaged] === '0';
  return PROTOCOL_SCHEMES[isUnpackaged ? 'development' : resolveReleaseChannel(env)];
}

/** Returns the cloud service's address as it was configured. It may end with a slash. */
export function resolveApiBaseUrl(env: Environment = process.env): string {
  return env[SETTING.apiUrl] || DEV_API_BASE_FALLBACK;
}

/** Removes the user name, password, query and fragment from an address, so that it can be logged. */
export function redactUrl(value: string | null | undefined): string | null {
  if (!value) return null;
  if (!URL.canParse(value)) return value;
  const url = new URL(value);
  url.username = '';
  url.password = '';
  url.search = '';
  url.hash = '';
  return url.href;
}
