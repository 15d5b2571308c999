import { windowSettings } from '../session/window-settings';

/** The scheme that the application of the same release registers with the system. */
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
