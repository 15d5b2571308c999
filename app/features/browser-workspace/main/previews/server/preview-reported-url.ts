import { stripVTControlCharacters } from 'node:util';
import { withoutBrackets } from '../../../../../../base/common/without-brackets';
import { portOf, replaceOrigin } from '../../../../../shared/loopback-url';
import { normalizeAndValidateLoopbackUrl } from '../../../contract/browser-url';
import type { PreviewConfig } from '../../../contract/previews';

const isLoopbackName = (host: string) => host === 'localhost' || host.endsWith('.localhost');

/** Whether both may lead to one server: a name of this computer stands for each of its two addresses. */
export function sameHost(one: string, other: string): boolean {
  const [a, b] = [withoutBrackets(one.toLowerCase()), withoutBrackets(other.toLowerCase())];
  const isNamed = (host: string) => isLoopbackName(host) || host === '127.0.0.1' || host === '::1';
  return a === b || (isLoopbackName(a) && isNamed(b)) || (isLoopbackName(b) && isNamed(a));
}

/** Whether the readiness check asks the app itself, and not something beside it. */
export function previewUsesAppReadiness({ expectedUrl, readinessCheck }: PreviewConfig): boolean {
  const app = new URL(expectedUrl);
  if (readinessCheck.type === 'port') {
    const { port, host = '127.0.0.1' } = readinessCheck;
    return portOf(app) === port && sameHost(app.hostname, host);
  }
  const health = new URL(readinessCheck.url ?? expectedUrl);
  return portOf(app) === portOf(health) && sameHost(app.hostname, health.hostname);
}

/** The recipe for the place where its server really answers. */
export function withPreviewUrl(recipe: PreviewConfig, actual?: string | null): PreviewConfig {
  if (!actual || !previewUsesAppReadiness(recipe)) return recipe;
  const there = new URL(actual);
  const moved = (address: string) => replaceOrigin(there, new URL(address));
  const { expectedUrl, readinessCheck } = recipe;
  return {
    ...recipe,
    expectedUrl: moved(expectedUrl),
    readinessCheck:
      readinessCheck.type === 'port'
        ? { ...readinessCheck, port: portOf(there), host: withoutBrackets(there.hostname) }
        : { ...readinessCheck, url: moved(readinessCheck.url ?? expectedUrl) },
  };
}

const LOCAL = /(?:^|\s)Local:?\s+(https?:\/\/\S+)/i;

/** The address that a dev server says is its own; the newest counts. */
export function reportedPreviewUrl(lines: readonly string[]): string | null {
  for (const line of lines.toReversed()) {
    const [, address] = LOCAL.exec(stripVTControlCharacters(line)) ?? [];
    const { url } = normalizeAndValidateLoopbackUrl(address ?? '');
    if (!url) continue;
    const { username, password } = new URL(url);
    if (!username && !password) return url;
  }
  return null;
}
