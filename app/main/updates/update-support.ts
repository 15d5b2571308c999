/*
 * Decides from the build, the platform and the release configuration whether updates are offered.
 * The conditions are tested in order and the first refusal supplies the message, so a development
 * build on Windows is told about development, not about macOS.
 */
import type { ReleaseConfiguration } from '../release-configuration';

export interface UpdateSupport {
  supported: boolean;
  message: string;
}

/** Returns whether this build can update itself. If not, the message says why. */
export function resolveAppUpdateSupport({
  isDevelopment,
  isPackaged,
  platform,
  release,
}: {
  isDevelopment: boolean;
  isPackaged: boolean;
  platform: NodeJS.Platform;
  release: ReleaseConfiguration;
}): UpdateSupport {
  const createRefusal = (message: string) => ({ supported: false, message });
  if (isDevelopment || !isPackaged) {
    return createRefusal('Auto-update is disabled in development and unpackaged builds.');
  }
  if (platform !== 'darwin')
    return createRefusal('Auto-update is currently supported only on macOS.');
  // Other channels pass without a server address.
  if (release.channel === 'production' && !release.productionUpdateFeedUrl) {
    return createRefusal('No update server is configured for this build.');
  }
  return { supported: true, message: 'Ready to check for updates.' };
}
