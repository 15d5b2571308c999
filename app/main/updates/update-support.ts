import type { ReleaseConfiguration } from '../release-configuration';

export interface UpdateSupport {
  supported: boolean;
  message: string;
}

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
  const no = (message: string) => ({ supported: false, message });
  if (isDevelopment || !isPackaged) {
    return no('Auto-update is disabled in development and unpackaged builds.');
  }
  if (platform !== 'darwin') return no('Auto-update is currently supported only on macOS.');
  if (release.channel === 'production' && !release.productionUpdateFeedUrl) {
    return no('No update server is configured for this build.');
  }
  return { supported: true, message: 'Ready to check for updates.' };
}
