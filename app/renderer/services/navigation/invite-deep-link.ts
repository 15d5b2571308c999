import { windowSettings } from '../session/window-settings';

/**
 * Returns the URL scheme that the application registers with the operating system, which depends on the release
 * channel.
 */
export function deepLinkScheme(environment = windowSettings.applicationEnvironment): string {
  switch (environment.trim().toLowerCase()) {
    case 'staging':
      return 'vostrel-staging';
    case 'development':
    case 'dev':
    case 'local':
      return 'vostrel-dev';
    default:
      return 'vostrel';
  }
}

export const inviteDeepLinkUrl = (token: string) =>
  `${deepLinkScheme()}://invite/${encodeURIComponent(token)}`;
