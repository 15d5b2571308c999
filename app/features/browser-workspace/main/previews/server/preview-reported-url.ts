import { stripVTControlCharacters } from 'node:util';
import { removeIpv6Brackets } from '../../../../../../base/common/ipv6-brackets';
import { combineOriginAndPath, getPort } from '../../../../../shared/loopback-url';
import { normalizeAndValidateLoopbackUrl } from '../../../contract/browser-url';
import type { PreviewConfig } from '../../../contract/previews';

const isLoopbackName = (host: string) => host === 'localhost' || host.endsWith('.localhost');

/**
 * Returns whether both hosts may refer to the same server. The name "localhost" stands for both the IPv4 and the IPv6
 * address of this computer.
 */
export function sameHost(one: string, other: string): boolean {
  const [a, b] = [removeIpv6Brackets(one.toLowerCase()), removeIpv6Brackets(other.toLowerCase())];
  const isNamed = (host: string) => isLoopbackName(host) || host === '127.0.0.1' || host === '::1';
  return a === b || (isLoopbackName(a) && isNamed(b)) || (isLoopbackName(b) && isNamed(a));
}

/** Returns whether the readiness check tests the app's own address, as opposed to another server. */
export function previewUsesAppReadiness({ expectedUrl, readinessCheck }: PreviewConfig): boolean {
  const app = new URL(expectedUrl);
  if (readinessCheck.type === 'port') {
    const { port, host = '127.0.0.1' } = readinessCheck;
    return getPort(app) === port && sameHost(app.hostname, host);
  }
  const health = new URL(readinessCheck.url ?? expectedUrl);
  return getPort(app) === getPort(health) && sameHost(app.hostname, health.hostname);
}

/** Replaces the host and port of a configuration with the actual ones of its server. */
export function withPreviewUrl(config: PreviewConfig, actual?: string | null): PreviewConfig {
  if (!actual || !previewUsesAppReadiness(config)) return config;
  const actualUrl = new URL(actual);
  const replaceHostAndPort = (address: string) => combineOriginAndPath(actualUrl, new URL(address));
  const { expectedUrl, readinessCheck } = config;
  return {
    ...config,
    expectedUrl: replaceHostAndPort(expectedUrl),
    readinessCheck:
      readinessCheck.type === 'port'
        ? {
            ...readinessCheck,
            port: getPort(actualUrl),
            host: removeIpv6Brackets(actualUrl.hostname),
          }
        : { ...readinessCheck, url: replaceHostAndPort(readinessCheck.url ?? expectedUrl) },
  };
}

const LOCAL_URL = /(?:^|\s)Local:?\s+(https?:\/\/\S+)/i;

/** Returns the URL from the last line such as "Local: http://localhost:3000", or null. */
export function reportedPreviewUrl(lines: readonly string[]): string | null {
  for (const line of lines.toReversed()) {
    const [, address] = LOCAL_URL.exec(stripVTControlCharacters(line)) ?? [];
    const { url } = normalizeAndValidateLoopbackUrl(address ?? '');
    if (!url) continue;
    const { username, password } = new URL(url);
    if (!username && !password) return url;
  }
  return null;
}
